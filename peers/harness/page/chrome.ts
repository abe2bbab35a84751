import type { Bilingual } from '../../../src/common/language.ts';
import { createElement, queryElement } from './dom.ts';
import { createNotice } from './notice.ts';
import { createRows, type Row } from './rows.ts';
import { createTextElement } from './texts.ts';

type Desktop = NonNullable<typeof ravkDesktop>;
type ChromeBridge = NonNullable<Desktop['chromeBridge']>;
type ChromeConfirm = NonNullable<Desktop['chromeConfirm']>;
type BrowserChoice = NonNullable<Desktop['browserChoice']>;
type Status = Awaited<ReturnType<ChromeBridge['status']>>;

const TEXTS = {
  title: { zh: '浏览器操作', en: 'Browser use' },
  about: { zh: '选择智能体使用的浏览器。', en: 'Choose the browser that the agent uses.' },
  builtin: { zh: '内置浏览器', en: 'Built-in browser' },
  inUse: { zh: '使用中', en: 'In use' },
  connected: { zh: '已连接', en: 'Connected' },
  use: { zh: '使用', en: 'Use' },
  install: { zh: '安装本地组件', en: 'Install the local component' },
  permissions: { zh: '权限', en: 'Permissions' },
  otherProfile: { zh: '另一个 Chrome 用户配置', en: 'Another Chrome profile' },
  failed: { zh: '操作没有成功，请重试。', en: 'That did not work. Try again.' },
  paused: { zh: '已在 Chrome 中暂停', en: 'Paused in Chrome' },
  copyPath: { zh: '复制路径', en: 'Copy path' },
  copied: { zh: '已复制', en: 'Copied' },
  showFolder: { zh: '显示文件夹', en: 'Show folder' },
  chosenInChrome: {
    zh: '你在 Chrome 中的回答在这里确认后才会生效。',
    en: 'Your answer in Chrome takes effect when you confirm it here.',
  },
} as const satisfies Record<string, Bilingual>;

/** How to load the extension. Chrome offers its button only in developer mode. */
const STEPS: readonly Bilingual[] = [
  {
    zh: '在 Chrome 的地址栏中打开 chrome://extensions。',
    en: 'In Chrome, open chrome://extensions from the address bar.',
  },
  {
    zh: '打开右上角的「开发者模式」（Developer mode）。',
    en: 'Turn on “Developer mode” at the top right.',
  },
  {
    zh: '点击「加载未打包的扩展程序」（Load unpacked），选择这个文件夹：',
    en: 'Click “Load unpacked” and choose this folder:',
  },
];

/** What the user can do while Chrome is not connected. */
const HINTS: Readonly<Record<string, Bilingual>> = {
  'extension-not-connected': {
    zh: '请打开 Chrome，它会自动连接。如果还没有安装扩展，请这样加载：',
    en: 'Open Chrome, and it connects automatically. If it does not have the extension yet, load it like this:',
  },
  'host-missing': {
    zh: '让智能体使用你自己的 Chrome。先安装本地组件，再加载扩展。',
    en: 'Lets the agent use your own Chrome. Install the local component first, then load the extension.',
  },
};
/** Known reasons why Chrome is not connected. */
const PROBLEMS: Readonly<Record<string, Bilingual>> = {
  'not-designated-profile': {
    zh: '现在打开的 Chrome 用户配置不是为 Orvane AI 选定的那个。请在 Chrome 中切换用户配置，或在下方的用户配置旁点「使用」。',
    en: 'Chrome is open with a profile that Orvane AI does not use. Switch profiles in Chrome, or click Use next to a profile below.',
  },
  'extension-outdated': {
    zh: '扩展与应用的版本不一致，请在 chrome://extensions 中重新加载扩展。',
    en: 'The extension and the app have different versions. Reload the extension at chrome://extensions.',
  },
  'policy-blocked': {
    zh: '你的组织不允许在 Chrome 中使用这个扩展。请联系管理员，或使用内置浏览器。',
    en: 'Your organization does not allow this extension in Chrome. Contact your administrator, or use the built-in browser.',
  },
  'channel-unavailable': {
    zh: '暂时无法连接，请重新启动 Orvane AI。',
    en: 'Could not connect. Restart Orvane AI.',
  },
  'unsupported-platform': {
    zh: '在这个系统上，智能体还不能使用你自己的 Chrome。请使用内置浏览器。',
    en: 'The agent cannot use your own Chrome on this system yet. Use the built-in browser.',
  },
};
const ANSWERS: Readonly<Record<string, Bilingual>> = {
  'allow-once': { zh: '允许一次', en: 'Allow once' },
  'trust-site': { zh: '始终允许此网站', en: 'Always allow on this site' },
  deny: { zh: '不允许', en: 'Don’t allow' },
};
/** Texts for the steps that the agent leaves to the user. */
const HANDOFFS: Readonly<Record<string, Bilingual>> = {
  login: { zh: '请在 Chrome 中登录，然后继续', en: 'Sign in in Chrome, then continue' },
  captcha: {
    zh: '请在 Chrome 中完成验证，然后继续',
    en: 'Complete the verification in Chrome, then continue',
  },
  decision: {
    zh: '请在 Chrome 中做出选择，然后继续',
    en: 'Make your choice in Chrome, then continue',
  },
};
const CONTROLS: Readonly<Record<string, Bilingual>> = {
  focus: { zh: '切换到 Chrome', en: 'Switch to Chrome' },
  resume: { zh: '继续', en: 'Continue' },
  stop: { zh: '停止', en: 'Stop' },
};

/** Shows in the settings which browser the agent uses, and how to connect the user's Chrome. */
export function showChrome(bridge: ChromeBridge, choice: BrowserChoice): void {
  const section = queryElement('#chrome', HTMLElement);
  const rows = createRows();
  const { notice, attempt } = createAttempts();
  section.replaceChildren(
    createTextElement('h2', TEXTS.title),
    createTextElement('p', TEXTS.about, { className: 'quiet' }),
    notice,
    rows.element,
  );

  async function draw(): Promise<void> {
    const [status, chosen] = await Promise.all([bridge.status(), choice.get()]);
    const browser = chosen.ok ? chosen.choice.browser : 'builtin';
    const use = (wanted: string) =>
      browser === wanted
        ? []
        : [{ text: TEXTS.use, act: attempt(() => choice.put({ browser: wanted })) }];
    const states = [
      ...(browser === 'chrome' ? [TEXTS.inUse] : []),
      ...(status?.state === 'connected' ? [TEXTS.connected] : []),
    ];
    const isUnsupported = status?.problem === 'unsupported-platform';
    const chrome: Row = {
      id: 'chrome',
      title: 'Chrome',
      state: states.length > 0 ? joinTexts(states) : undefined,
      hint: status && (PROBLEMS[status.problem ?? ''] ?? HINTS[status.state]),
      details: needsExtension(status) ? describeSetUp(status, bridge) : undefined,
      actions: isUnsupported ? [] : [...use('chrome'), ...setUpActions(status)],
    };
    const builtin: Row = {
      id: 'builtin',
      title: 'Orvane AI',
      state: browser === 'builtin' ? TEXTS.inUse : undefined,
      hint: TEXTS.builtin,
      actions: use('builtin'),
    };
    const profiles = (status?.otherProfiles ?? []).map(({ profileId, name, firstConnectedAt }) => ({
      id: profileId,
      title: name ?? 'Chrome',
      state: TEXTS.otherProfile,
      about: firstConnectedAt ? new Date(firstConnectedAt).toLocaleString() : undefined,
      actions: [{ text: TEXTS.use, act: attempt(() => bridge.switchProfile(profileId)) }],
    }));
    rows.show([builtin, chrome, ...profiles]);
  }

  function setUpActions(status: Status): Row['actions'] {
    if (status?.state === 'host-missing') {
      return [{ text: TEXTS.install, act: attempt(bridge.install) }];
    }
    if (status?.state !== 'connected') return [];
    return [{ text: TEXTS.permissions, act: attempt(bridge.openExtensionSettings) }];
  }

  bridge.onChange(() => void draw());
  choice.onChange(() => void draw());
  void draw();
}

function needsExtension(status: Status): status is NonNullable<Status> {
  return status?.state === 'extension-not-connected' && status.problem === undefined;
}

/** Returns the steps to load the extension, with its folder. */
function describeSetUp(
  { extensionDirectory }: NonNullable<Status>,
  bridge: ChromeBridge,
): HTMLElement {
  const button = { type: 'button', className: 'plain' } as const;
  const copy = createTextElement('button', TEXTS.copyPath, button);
  copy.onclick = async () => {
    await navigator.clipboard.writeText(extensionDirectory);
    copy.replaceWith(createTextElement('span', TEXTS.copied, { className: 'state' }));
  };
  const reveal = createTextElement('button', TEXTS.showFolder, button);
  reveal.onclick = () => void bridge.revealExtensionDirectory();
  const steps = STEPS.map((step) => createElement('li', {}, createTextElement('span', step)));
  steps
    .at(-1)
    ?.append(
      createElement('p', {}, createElement('code', { textContent: extensionDirectory })),
      createElement('p', { className: 'actions' }, copy, reveal),
    );
  return createElement('ol', { className: 'steps' }, ...steps);
}

/** Runs the actions of buttons, and tells the user when one fails. */
function createAttempts() {
  const { notice, showNotice } = createNotice();
  const attempt = (act: () => Promise<{ readonly ok: boolean }>) => async () => {
    showNotice();
    if (!(await act()).ok) showNotice(TEXTS.failed);
  };
  return { notice, attempt };
}

function joinTexts(texts: readonly Bilingual[]): Bilingual {
  return {
    zh: texts.map(({ zh }) => zh).join(' · '),
    en: texts.map(({ en }) => en).join(' · '),
  };
}

/** Shows above the composer what the agent is waiting for in Chrome. */
export function showChromeConfirmations(confirm: ChromeConfirm): void {
  const rows = createRows();
  const { notice, attempt } = createAttempts();
  queryElement('#chrome-waits', HTMLElement).replaceChildren(notice, rows.element);

  async function draw(): Promise<void> {
    const { pending, paused } = await confirm.state();
    const questions = pending.map(
      ({ id, action, text, host, impact, input, answers, chosenInChrome }) => {
        return {
          id,
          title: text?.title ?? host,
          about: [host, ...(text?.reasons ?? []), impact].filter(Boolean).join(' · '),
          hint: chosenInChrome && TEXTS.chosenInChrome,
          // The user must see what they allow. The titles of all other actions contain it.
          details:
            input && action === 'type'
              ? createElement('q', { className: 'input', textContent: input })
              : undefined,
          actions: answers.flatMap((answer) => {
            const label = ANSWERS[answer];
            return label ? [{ text: label, act: () => confirm.answer(id, answer) }] : [];
          }),
        };
      },
    );
    const pauses = paused.map(({ sessionId, tabId, reason = '', details }) => ({
      id: `pause of ${sessionId}`,
      title: details ?? 'Chrome',
      state: HANDOFFS[reason] ?? TEXTS.paused,
      actions: Object.entries(CONTROLS)
        // The user may have closed the tab meanwhile.
        .filter(([action]) => action !== 'focus' || tabId !== null)
        .map(([action, label]) => ({
          text: label,
          act: attempt(() => confirm.control(sessionId, action)),
        })),
    }));
    rows.show([...questions, ...pauses]);
  }
  confirm.onChange(() => void draw());
  void draw();
}
