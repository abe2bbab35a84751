import type { Bilingual } from '../../../src/common/language.ts';
import { find } from './dom.ts';
import { createRows, type Row } from './rows.ts';
import { spoken } from './texts.ts';

type Desktop = NonNullable<typeof ravkDesktop>;
type ChromeBridge = NonNullable<Desktop['chromeBridge']>;
type ChromeConfirm = NonNullable<Desktop['chromeConfirm']>;
type BrowserChoice = NonNullable<Desktop['browserChoice']>;

const TITLE: Bilingual = { zh: '智能体使用的浏览器', en: 'The browser that the agent uses' };
const BUILTIN: Bilingual = { zh: '内置浏览器', en: 'Built-in browser' };
const IN_USE: Bilingual = { zh: '使用中', en: 'In use' };
const USE: Bilingual = { zh: '使用', en: 'Use' };
const INSTALL: Bilingual = { zh: '安装本地组件', en: 'Install the local component' };
const SHOW_FOLDER: Bilingual = { zh: '显示扩展文件夹', en: "Show the extension's folder" };
const PERMISSIONS: Bilingual = { zh: '权限', en: 'Permissions' };
const STATES: Readonly<Record<string, Bilingual>> = {
  connected: { zh: '已连接', en: 'Connected' },
  'extension-not-connected': {
    zh: '在 chrome://extensions 中加载扩展文件夹',
    en: 'Load the extension’s folder in chrome://extensions',
  },
  'host-missing': { zh: '未安装本地组件', en: 'The local component is not installed' },
};
const ANSWERS: Readonly<Record<string, Bilingual>> = {
  'allow-once': { zh: '允许这一次', en: 'Allow once' },
  'trust-site': { zh: '一直允许此网站', en: 'Always on this site' },
  deny: { zh: '不允许', en: 'Don’t allow' },
};
const PAUSED: Bilingual = { zh: '已在 Chrome 中暂停', en: 'Paused in Chrome' };
const CONTROLS: Readonly<Record<string, Bilingual>> = {
  focus: { zh: '切换到 Chrome', en: 'Switch to Chrome' },
  resume: { zh: '继续', en: 'Continue' },
  stop: { zh: '停止', en: 'Stop' },
};

/** In the settings: which browser it is, and how it stands with the person's Chrome. */
export function showChrome(bridge: ChromeBridge, choice: BrowserChoice): void {
  const section = find('#chrome', HTMLElement);
  const rows = createRows();
  section.replaceChildren(spoken('h2', TITLE), rows.element);

  async function draw(): Promise<void> {
    const [status, chosen] = await Promise.all([bridge.status(), choice.get()]);
    const browser = chosen.ok ? chosen.choice.browser : 'builtin';
    const use = (wanted: string) =>
      browser === wanted ? [] : [{ text: USE, act: () => choice.put({ browser: wanted }) }];
    const state = status && STATES[status.state];
    const chrome: Row = {
      id: 'chrome',
      title: 'Chrome',
      state: browser === 'chrome' ? joined(IN_USE, state) : state,
      acts: [
        ...use('chrome'),
        ...(status?.state === 'host-missing' ? [{ text: INSTALL, act: bridge.install }] : []),
        ...(status?.state === 'connected'
          ? [{ text: PERMISSIONS, act: bridge.openExtensionSettings }]
          : [{ text: SHOW_FOLDER, act: bridge.revealExtensionDirectory }]),
      ],
    };
    const builtin: Row = {
      id: 'builtin',
      title: 'Orvane AI',
      state: browser === 'builtin' ? joined(IN_USE, BUILTIN) : BUILTIN,
      acts: use('builtin'),
    };
    rows.show([builtin, chrome]);
  }
  bridge.onChange(() => void draw());
  choice.onChange(() => void draw());
  void draw();
}

function joined(first: Bilingual, second: Bilingual | undefined): Bilingual {
  if (!second) return first;
  return { zh: `${first.zh} · ${second.zh}`, en: `${first.en} · ${second.en}` };
}

/** Above the next question: what the agent waits for in Chrome. */
export function showChromeWaits(confirm: ChromeConfirm): void {
  const rows = createRows();
  find('#chrome-waits', HTMLElement).replaceChildren(rows.element);

  async function draw(): Promise<void> {
    const { pending, paused } = await confirm.state();
    const questions = pending.map(({ id, text, host, impact, answers }) => ({
      id,
      title: text?.title ?? host,
      about: [host, ...(text?.reasons ?? []), impact].filter(Boolean).join(' · '),
      acts: answers.flatMap((answer) => {
        const words = ANSWERS[answer];
        return words ? [{ text: words, act: () => confirm.answer(id, answer) }] : [];
      }),
    }));
    const pauses = paused.map(({ sessionId, details }) => ({
      id: `pause of ${sessionId}`,
      title: details ?? 'Chrome',
      state: PAUSED,
      acts: Object.entries(CONTROLS).map(([action, words]) => ({
        text: words,
        act: () => confirm.control(sessionId, action),
      })),
    }));
    rows.show([...questions, ...pauses]);
  }
  confirm.onChange(() => void draw());
  void draw();
}
