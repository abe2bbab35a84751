import type { Bilingual } from '../../../src/common/language.ts';
import type { createSkillMarketBridge } from '../../../src/skills/market/page.ts';
import type { ManagedSkillRecord, SkillMarketItem } from '../../../src/skills/market/records.ts';
import type { createLocalSkillsBridge } from '../../../src/skills/personal/page.ts';
import type { LocalSkill } from '../../../src/skills/personal/records.ts';
import { ignoreWhileBusy } from './dom.ts';
import { createGroup } from './group.ts';
import { createIntroduction } from './introduction.ts';
import { createNotice } from './notice.ts';
import { createMainRows, type Row } from './rows.ts';
import type { Section } from './sections.ts';
import { importText, installFailureText, marketFailureText } from './skill-failures.ts';
import { showText } from './text-dialog.ts';
import { createTextElement } from './texts.ts';

declare global {
  var ravkSkillMarket: Market | undefined;
  var ravkLocalSkills: LocalSkills | undefined;
}

type Market = ReturnType<typeof createSkillMarketBridge>;
type LocalSkills = ReturnType<typeof createLocalSkillsBridge>;

const TEXTS = {
  title: { zh: '技能', en: 'Skills' },
  about: {
    zh: '技能告诉智能体怎样做好一件事。',
    en: 'A skill tells your agent how to do one thing well.',
  },
  own: { zh: '我的技能', en: 'Your skills' },
  noneOwn: { zh: '你还没有自己的技能。', en: 'You have no skills of your own yet.' },
  unreadable: { zh: '现在无法读取这些技能。', en: 'These skills cannot be read right now.' },
  importZip: { zh: '导入压缩包', en: 'Import a ZIP file' },
  market: { zh: '工作区的技能市场', en: 'Your workspace’s skill market' },
  noneOffered: { zh: '市场里还没有技能。', en: 'There are no skills in the market yet.' },
  install: { zh: '安装', en: 'Install' },
  installing: { zh: '正在安装…', en: 'Installing…' },
  update: { zh: '更新', en: 'Update' },
  remove: { zh: '移除', en: 'Remove' },
  notRemoved: { zh: '技能没有移除，请重试。', en: 'The skill could not be removed. Try again.' },
  installed: { zh: '已安装', en: 'Installed' },
  withdrawn: { zh: '市场已不再提供这个技能。', en: 'The market no longer offers this skill.' },
  outdated: { zh: '有新版本', en: 'Update available' },
} as const satisfies Record<string, Bilingual>;

/** The skills that the user's agent has, and those that the workspace offers. */
export const skills: Section = {
  name: 'skills',
  title: TEXTS.title,
  icon: 'M10 3l2.1 4.4 4.9.6-3.6 3.3.9 4.8-4.3-2.4-4.3 2.4.9-4.8L3 8l4.9-.6z',
  open() {
    const { ravkSkillMarket, ravkLocalSkills } = globalThis;
    if (!ravkSkillMarket || !ravkLocalSkills) return undefined;
    const own = openOwn(ravkLocalSkills);
    const market = openMarket(ravkSkillMarket);
    const refresh = () => Promise.all([own.refresh(), market.refresh()]);
    // Assistants install skills, and colleagues publish new ones.
    const follow = () => void (location.hash === `#/${skills.name}` && refresh());
    addEventListener('hashchange', follow);
    follow();
    return [createIntroduction(TEXTS.about, refresh), own.element, market.element];
  },
};

function openOwn(local: LocalSkills) {
  const rows = createMainRows(TEXTS.noneOwn);
  const { notice, showNotice, run } = createNotice();

  async function refresh(): Promise<void> {
    const result = await run(local.list());
    if (result?.kind === 'ok') return rows.show(result.value.map(toRow));
    rows.fail();
    if (result) showNotice(TEXTS.unreadable);
  }

  const toRow = ({ name, description }: LocalSkill): Row => ({
    id: name,
    title: name,
    about: description,
    open: () => preview(name),
    actions: [],
  });

  async function preview(name: string): Promise<void> {
    const result = await run(local.read(name, 'SKILL.md'));
    if (!result) return;
    const file = result.kind === 'ok' ? result.value : undefined;
    if (file?.kind === 'text') showText(name, file.previewText ?? file.text);
    else showNotice(TEXTS.unreadable);
  }

  const add = createTextElement('button', TEXTS.importZip, { type: 'button', className: 'plain' });
  add.onclick = ignoreWhileBusy(async () => {
    const result = await run(local.importZip());
    if (result?.kind === 'ok') await refresh();
    else if (result) showNotice(importText(result));
  });
  return { refresh, element: createGroup(TEXTS.own, [add], notice, rows.element) };
}

function openMarket(market: Market) {
  const rows = createMainRows(TEXTS.noneOffered);
  /** The market's latest list. It is kept while the market cannot be reached. */
  let items: readonly SkillMarketItem[] = [];
  const { notice, showNotice, run } = createNotice();

  async function refresh(): Promise<void> {
    const results = await run(Promise.all([listAll(), market.installed()]));
    if (!results) return rows.fail();
    const [offered, installed] = results;
    if (offered.kind === 'ok') items = offered.value;
    const records = new Map(
      installed.kind === 'ok' ? installed.value.map((record) => [record.skillId, record]) : [],
    );
    const rest = new Map(records);
    for (const { skillId } of items) rest.delete(skillId);
    if (offered.kind !== 'ok') showNotice(marketFailureText(offered.kind));
    if (offered.kind !== 'ok' && items.length + rest.size === 0) return rows.fail();
    rows.show([
      ...items.map((item) => toRow(item, records.get(item.skillId))),
      // Installed skills can be removed even if the market no longer offers them.
      ...[...rest.values()].map(({ skillId, displayName }) => ({
        id: skillId,
        title: displayName,
        state: TEXTS.installed,
        hint: offered.kind === 'ok' ? TEXTS.withdrawn : undefined,
        actions: [removal(skillId)],
      })),
    ]);
  }

  /** Returns all pages of the market's list as one. */
  async function listAll() {
    const all: SkillMarketItem[] = [];
    for (let cursor: string | undefined; ; ) {
      const page = await market.list({ cursor });
      if (page.kind !== 'ok') return page;
      all.push(...page.value.items);
      cursor = page.value.nextCursor ?? undefined;
      if (cursor === undefined) return { kind: 'ok', value: all } as const;
    }
  }

  const removal = (skillId: string) => ({ text: TEXTS.remove, act: () => remove(skillId) });

  function toRow(item: SkillMarketItem, record: ManagedSkillRecord | undefined): Row {
    const { skillId, name, description } = item;
    const installing = { text: record ? TEXTS.update : TEXTS.install, act: () => install(item) };
    // The market may write the hash with a prefix, and in capital letters.
    const isLatest = record && item.contentHash.toLowerCase().endsWith(record.contentHash);
    return {
      id: skillId,
      title: name,
      about: description,
      state: record && (isLatest ? TEXTS.installed : TEXTS.outdated),
      actions: [...(isLatest ? [] : [installing]), ...(record ? [removal(skillId)] : [])],
    };
  }

  async function install({ skillId, contentHash }: SkillMarketItem): Promise<void> {
    const installing = run(market.install(skillId, contentHash));
    showNotice(TEXTS.installing);
    const result = await installing;
    await refresh();
    if (result?.kind === 'install-failed') showNotice(installFailureText(result.reason));
    else if (result && result.kind !== 'ok') showNotice(marketFailureText(result.kind));
  }

  async function remove(skillId: string): Promise<void> {
    const result = await run(market.uninstall(skillId));
    await refresh();
    if (result?.kind === 'uninstall-failed') showNotice(TEXTS.notRemoved);
  }

  return { refresh, element: createGroup(TEXTS.market, [], notice, rows.element) };
}
