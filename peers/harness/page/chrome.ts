import type { Bilingual } from '../../../src/common/language.ts';
import { queryElement } from './dom.ts';
import { createNotice } from './notice.ts';
import { createRows, type Row } from './rows.ts';
import { createTextElement } from './texts.ts';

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
    zh: '等待 Chrome 连接；还没有扩展的话，请在 chrome://extensions 中加载它的文件夹',
    en: 'Waits for Chrome. If it lacks the extension, load its folder in chrome://extensions',
  },
  'host-missing': { zh: '未安装本地组件', en: 'The local component is not installed' },
};
/** Why it is not connected, where that is known. */
const PROBLEMS: Readonly<Record<string, Bilingual>> = {
  'not-designated-profile': {
    zh: '打开的是另一个用户配置',
    en: 'Another profile is open than the one in use',
  },
  'extension-outdated': {
    zh: '在 chrome://extensions 中重新加载扩展',
    en: 'Reload the extension in chrome://extensions',
  },
  'policy-blocked': {
    zh: '你的组织不允许在 Chrome 中使用',
    en: 'Your organisation does not allow it in Chrome',
  },
  'channel-unavailable': {
    zh: '暂时无法连接，请重新启动 Orvane AI',
    en: 'It cannot connect. Please restart Orvane AI',
  },
  'unsupported-platform': {
    zh: '这个系统上还不能使用 Chrome',
    en: 'Chrome cannot be used on this system yet',
  },
};
const OTHER_PROFILE: Bilingual = { zh: '另一个 Chrome 用户配置', en: 'Another Chrome profile' };
const FAILED: Bilingual = { zh: '没有成功，请再试一次', en: 'That did not work. Please try again' };
const ANSWERS: Readonly<Record<string, Bilingual>> = {
  'allow-once': { zh: '允许这一次', en: 'Allow once' },
  'trust-site': { zh: '一直允许此网站', en: 'Always on this site' },
  deny: { zh: '不允许', en: 'Don’t allow' },
};
const PAUSED: Bilingual = { zh: '已在 Chrome 中暂停', en: 'Paused in Chrome' };
/** What the agent leaves to the person. */
const HANDOFFS: Readonly<Record<string, Bilingual>> = {
  login: { zh: '请在 Chrome 中登录，然后继续', en: 'Please sign in in Chrome, then continue' },
  captcha: {
    zh: '请在 Chrome 中完成验证，然后继续',
    en: 'Please pass the check in Chrome, then continue',
  },
  decision: { zh: '请在 Chrome 中做决定，然后继续', en: 'Please decide in Chrome, then continue' },
};
const CONTROLS: Readonly<Record<string, Bilingual>> = {
  focus: { zh: '切换到 Chrome', en: 'Switch to Chrome' },
  resume: { zh: '继续', en: 'Continue' },
  stop: { zh: '停止', en: 'Stop' },
};

/** In the settings: which browser it is, and how it stands with the person's Chrome. */
export function showChrome(bridge: ChromeBridge, choice: BrowserChoice): void {
  const section = queryElement('#chrome', HTMLElement);
  const rows = createRows();
  const { notice, trying } = createTrying();
  section.replaceChildren(createTextElement('h2', TITLE), notice, rows.element);

  async function draw(): Promise<void> {
    const [status, chosen] = await Promise.all([bridge.status(), choice.get()]);
    const browser = chosen.ok ? chosen.choice.browser : 'builtin';
    const use = (wanted: string) =>
      browser === wanted ? [] : [{ text: USE, act: trying(() => choice.put({ browser: wanted })) }];
    const state = status && (PROBLEMS[status.problem ?? ''] ?? STATES[status.state]);
    const chrome: Row = {
      id: 'chrome',
      title: 'Chrome',
      state: browser === 'chrome' ? joined(IN_USE, state) : state,
      acts: [
        ...use('chrome'),
        ...(status?.state === 'host-missing'
          ? [{ text: INSTALL, act: trying(bridge.install) }]
          : []),
        status?.state === 'connected'
          ? { text: PERMISSIONS, act: trying(bridge.openExtensionSettings) }
          : { text: SHOW_FOLDER, act: trying(bridge.revealExtensionDirectory) },
      ],
    };
    const builtin: Row = {
      id: 'builtin',
      title: 'Orvane AI',
      state: browser === 'builtin' ? joined(IN_USE, BUILTIN) : BUILTIN,
      acts: use('builtin'),
    };
    const profiles = (status?.otherProfiles ?? []).map(({ profileId, name, firstConnectedAt }) => ({
      id: profileId,
      title: name ?? 'Chrome',
      state: OTHER_PROFILE,
      about: firstConnectedAt ? new Date(firstConnectedAt).toLocaleString() : undefined,
      acts: [{ text: USE, act: trying(() => bridge.switchProfile(profileId)) }],
    }));
    const isUnsupported = status?.problem === 'unsupported-platform';
    rows.show([builtin, isUnsupported ? { ...chrome, acts: [] } : chrome, ...profiles]);
  }
  bridge.onChange(() => void draw());
  choice.onChange(() => void draw());
  void draw();
}

/** Says so when something that the person has pressed did not come to be. */
function createTrying() {
  const { notice, tell } = createNotice();
  const trying = (act: () => Promise<{ readonly ok: boolean }>) => async () => {
    tell();
    if (!(await act()).ok) tell(FAILED);
  };
  return { notice, trying };
}

function joined(first: Bilingual, second: Bilingual | undefined): Bilingual {
  if (!second) return first;
  return { zh: `${first.zh} · ${second.zh}`, en: `${first.en} · ${second.en}` };
}

/** Above the next question: what the agent waits for in Chrome. */
export function showChromeConfirmations(confirm: ChromeConfirm): void {
  const rows = createRows();
  const { notice, trying } = createTrying();
  queryElement('#chrome-waits', HTMLElement).replaceChildren(notice, rows.element);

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
    const pauses = paused.map(({ sessionId, tabId, reason = '', details }) => ({
      id: `pause of ${sessionId}`,
      title: details ?? 'Chrome',
      state: HANDOFFS[reason] ?? PAUSED,
      acts: Object.entries(CONTROLS)
        // The person may have closed it meanwhile.
        .filter(([action]) => action !== 'focus' || tabId !== null)
        .map(([action, words]) => ({
          text: words,
          act: trying(() => confirm.control(sessionId, action)),
        })),
    }));
    rows.show([...questions, ...pauses]);
  }
  confirm.onChange(() => void draw());
  void draw();
}
