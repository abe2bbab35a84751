import type { Bilingual } from '../../../src/common/language.ts';
import type { createWorkspaceAssistantsBridge } from '../../../src/skills/assistants/page.ts';
import type { createSkillMarketBridge } from '../../../src/skills/market/page.ts';
import type { createAssistantMaterialsBridge } from '../../../src/skills/materials/page.ts';
import { agent } from './agent.ts';
import { type AssistantUploadBridge, uploadAssistant } from './assistant-upload.ts';
import { createElement } from './dom.ts';
import { createForm } from './form.ts';
import type { Material, PersonalAssistant, SharedAssistant } from './protocol.ts';
import { createRows, type Row } from './rows.ts';
import type { Section } from './sections.ts';
import { createTextElement, setLiteralText, setTranslatedText } from './texts.ts';

declare global {
  var ravkWorkspaceAssistants: WorkspaceAssistants | undefined;
  var ravkAssistantMaterials: AssistantMaterials | undefined;
  var ravkSkillMarket: SkillMarket | undefined;
}

type SkillMarket = ReturnType<typeof createSkillMarketBridge>;

type WorkspaceAssistants = ReturnType<typeof createWorkspaceAssistantsBridge>;
type AssistantMaterials = ReturnType<typeof createAssistantMaterialsBridge>;

const TEXTS = {
  title: { zh: '助手', en: 'Assistants' },
  about: {
    zh: '助手懂得一项工作：它有自己的说明、技能和资料。',
    en: 'An assistant knows one job: it has instructions, skills and materials of its own.',
  },
  shared: { zh: '工作区的助手', en: 'From your workspace' },
  noneShared: { zh: '工作区里还没有助手。', en: 'Your workspace has no assistants yet.' },
  use: { zh: '使用', en: 'Use' },
  ready: { zh: '助手需要的技能都有了。', en: 'It has all the skills that it needs.' },
  incomplete: {
    zh: '有些技能没有安装成功，请稍后再试。',
    en: 'Some of its skills could not be installed. Try again later.',
  },
  copy: { zh: '复制', en: 'Copy' },
  own: { zh: '我的助手', en: 'Your own' },
  uploaded: { zh: '已在工作区', en: 'In your workspace' },
  upload: { zh: '上传到工作区', en: 'Upload to your workspace' },
  name: { zh: '名称', en: 'Name' },
  instructions: { zh: '说明', en: 'Instructions' },
  make: { zh: '新建助手', en: 'Make an assistant' },
  addFiles: { zh: '添加文件', en: 'Add files' },
  addFolders: { zh: '添加文件夹', en: 'Add folders' },
  remove: { zh: '删除', en: 'Delete' },
  tooMany: { zh: '一次最多选择 100 个。', en: 'Choose at most 100 at a time.' },
} as const satisfies Record<string, Bilingual>;

/** What colleagues have taught their agents, and what the person has taught theirs. */
export const assistants: Section = {
  name: 'assistants',
  title: TEXTS.title,
  icon: 'M10 3v2M5 7a2 2 0 0 1 2-2h6a2 2 0 0 1 2 2v5a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2zM8 9v1M12 9v1M7 17h6',
  open() {
    const { ravkWorkspaceAssistants: workspace, ravkAssistantMaterials: materials } = globalThis;
    const { ravkSkillMarket: market, ravkAssistantUpload: upload } = globalThis;
    if (!workspace || !materials || !market || !upload) return undefined;
    return open({ workspace, materials, market, upload });
  },
};

interface App {
  readonly workspace: WorkspaceAssistants;
  readonly materials: AssistantMaterials;
  readonly market: SkillMarket;
  readonly upload: AssistantUploadBridge;
}

function open({ workspace, materials, market, upload }: App): readonly Node[] {
  const shared = createRows();
  const own = createRows();
  const none = createTextElement('p', TEXTS.noneShared, { className: 'quiet' });
  const notice = createElement('p', { className: 'notice', role: 'status', hidden: true });

  function tell(text?: Bilingual): void {
    notice.hidden = text === undefined;
    if (text) setTranslatedText(notice, text);
  }

  /** Then shows what there is now. Answers whether it could be done. */
  async function run(act: () => Promise<unknown>): Promise<boolean> {
    tell();
    try {
      await act();
      const [all, { ids }] = await Promise.all([agent.assistants(), upload.uploaded()]);
      shared.show(all.shared.map(toSharedRow));
      none.hidden = all.shared.length > 0;
      own.show(all.personal.map((assistant) => toOwnRow(assistant, ids.includes(assistant.id))));
      return true;
    } catch (error) {
      setLiteralText(notice, error instanceof Error ? error.message : String(error));
      notice.hidden = false;
      return false;
    }
  }

  const toSharedRow = (assistant: SharedAssistant): Row => ({
    id: assistant.id,
    title: assistant.name,
    about: assistant.description,
    acts: [
      { text: TEXTS.use, act: () => run(() => prepare(assistant)) },
      { text: TEXTS.copy, act: () => run(() => copy(assistant)) },
    ],
  });

  /** The agent learns what the assistant needs. */
  async function prepare({ id }: SharedAssistant): Promise<void> {
    const answer = await market.ensureWorkspaceSkills(id);
    const isReady =
      answer.kind === 'ok' && answer.value.skills.every(({ outcome }) => outcome !== 'failed');
    tell(isReady ? TEXTS.ready : TEXTS.incomplete);
  }

  /** Uploading the copy changes the one that it was made from. */
  async function copy(original: SharedAssistant): Promise<void> {
    await prepare(original);
    const { id, ...fields } = original;
    const { name, description, instructions, connectorIds, skillNames, materials: used } = fields;
    const made = { name, description, instructions, connectorIds, skillNames, materials: used };
    const { id: copyId } = await agent.saveAssistant(made);
    await upload.copied({ copyId, workspaceAssistantId: id });
  }

  const toOwnRow = (assistant: PersonalAssistant, isUploaded: boolean): Row => ({
    id: assistant.id,
    title: assistant.name,
    state: isUploaded ? TEXTS.uploaded : undefined,
    about: [assistant.instructions, ...assistant.materials.map(({ ref }) => ref)].join(' · '),
    acts: [
      { text: TEXTS.upload, act: () => run(() => uploadAssistant(upload, assistant.id)) },
      { text: TEXTS.addFiles, act: () => run(() => addMaterials(assistant, 'file')) },
      { text: TEXTS.addFolders, act: () => run(() => addMaterials(assistant, 'folder')) },
      { text: TEXTS.remove, act: () => run(() => agent.removeAssistant(assistant.id)) },
    ],
  });

  async function addMaterials(assistant: PersonalAssistant, kind: Material['kind']) {
    const { picked, errorCode } = await materials.pick(kind);
    if (errorCode) return tell(TEXTS.tooMany);
    const added = picked.map(({ path, ...material }) => ({
      ...material,
      source: 'local' as const,
      ref: path,
      purpose: '供参考',
    }));
    const refs = new Set(added.map(({ ref }) => ref));
    const others = assistant.materials.filter(({ ref }) => !refs.has(ref));
    await agent.saveAssistant({ id: assistant.id, materials: [...others, ...added] });
  }

  const refresh = () => run(async () => {});
  workspace.onChanged(refresh);
  void refresh();
  return [
    createTextElement('p', TEXTS.about, { className: 'quiet' }),
    notice,
    createTextElement('h2', TEXTS.shared),
    none,
    shared.element,
    createTextElement('h2', TEXTS.own),
    own.element,
    createForm({ name: TEXTS.name, instructions: TEXTS.instructions }, TEXTS.make, (typed) =>
      run(() => agent.saveAssistant(typed)),
    ),
  ];
}
