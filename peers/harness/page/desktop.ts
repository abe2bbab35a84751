import { create, find } from './dom.ts';

/** Everything that the desktop app may put on the page's window. */
const GLOBALS = [
  '__RAVK_DIRECTORY_PICKER__',
  'ravkDesktop',
  'ravkStartupFailure',
  'ravkWebImport',
  'ravkLogin',
  'ravkConnectors',
  '__RAVK_LOCALE__',
  'ravkSession',
  'ravkSettingsShortcut',
  'ravkSidebarShortcut',
  'ravkCreditUsage',
  'ravkGatewayStatus',
  'ravkAutomation',
  'ravkQuestionNotifications',
  'ravkWhatsNew',
  'ravkWorkspaceAssistants',
  'ravkLocalSkills',
  'ravkSkillMarket',
  'ravkCurrentWorkspace',
  'ravkCloudSpace',
  'ravkAssistantMaterials',
  'ravkAssistantUpload',
  'ravkLibrary',
  'ravkMyFiles',
  'ravkTeamSpace',
  'ravkDesktopMode',
  'ravkUpdates',
];

/** The section in which a person, or a test, tries what the desktop app offers to the page. */
export function showDesktop(): void {
  const form = find('#call', HTMLFormElement);
  const chosen = find('#member', HTMLElement);
  const values = find('[name="arguments"]', HTMLInputElement, form);
  const answers = find('#answers', HTMLElement);
  const members = new Map<string, unknown>();

  const missing: string[] = [];
  for (const name of GLOBALS) {
    const value: unknown = Reflect.get(globalThis, name);
    if (value === undefined) {
      missing.push(name);
      continue;
    }
    const buttons = [...membersOf(value, name)].map(([path, member]) => {
      members.set(path, member);
      const button = create('button', { type: 'button', value: path });
      button.textContent = path.slice(name.length + 1);
      return button;
    });
    find('#globals', HTMLElement).append(
      create('section', {}, create('h2', { textContent: name }), ...buttons),
    );
  }
  const absent = find('#missing', HTMLElement);
  absent.hidden = missing.length === 0;
  find('code', HTMLElement, absent).textContent = missing.join('  ');

  find('#globals', HTMLElement).onclick = ({ target }) => {
    if (!(target instanceof HTMLButtonElement)) return;
    chosen.textContent = target.value;
    form.hidden = false;
    values.focus();
  };

  form.onsubmit = async (event) => {
    event.preventDefault();
    const path = chosen.textContent ?? '';
    const given = values.value.trim();
    const answer = create('output', { textContent: '…' });
    answers.prepend(create('li', {}, create('code', { textContent: `${path}(${given})` }), answer));
    try {
      answer.textContent = show(await call(path, given));
    } catch (error) {
      answer.className = 'failed';
      answer.textContent = error instanceof Error ? error.message : String(error);
    }
  };

  function call(path: string, given: string): unknown {
    const member = members.get(path);
    if (typeof member !== 'function') return member;
    const listens = /\.on[A-Z]\w*$/.test(path) && given === '';
    return listens ? member(hear(path)) : member(...JSON.parse(`[${given}]`));
  }

  /** A listener that adds what it hears to the answers. */
  function hear(path: string) {
    return (...heard: readonly unknown[]) =>
      answers.prepend(
        create(
          'li',
          {},
          create('code', { textContent: path }),
          create('output', { textContent: `→ ${show(heard)}` }),
        ),
      );
  }
}

/** Each function and value of a global, those of its inner records too, by its path. */
function* membersOf(value: unknown, path: string): Generator<readonly [string, unknown]> {
  if (typeof value !== 'object' || value === null) yield [path, value];
  else
    for (const [key, member] of Object.entries(value)) yield* membersOf(member, `${path}.${key}`);
}

function show(value: unknown): string {
  return typeof value === 'function' ? 'ƒ' : (JSON.stringify(value, null, 2) ?? 'undefined');
}
