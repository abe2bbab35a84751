import { createElement, queryElement } from './dom.ts';
import { setTranslatedText } from './texts.ts';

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
  const globals = queryElement('#globals', HTMLElement);
  const form = queryElement('#call', HTMLFormElement);
  const given = queryElement('[name="arguments"]', HTMLInputElement, form);
  const answers = queryElement('#answers', HTMLElement);
  let chosen: Member = { path: '', value: undefined };

  const present = GLOBALS.filter(isPresent);
  const missing = GLOBALS.filter((name) => !isPresent(name));
  for (const name of present) {
    const buttons = [...membersOf({ path: name, value: Reflect.get(globalThis, name) })].map(
      button,
    );
    globals.append(
      createElement(
        'section',
        {},
        createElement('h2', { textContent: name }),
        createElement('div', { className: 'members' }, ...buttons),
      ),
    );
  }
  queryElement('#missing code', HTMLElement).textContent = missing.join('  ');

  function button(member: Member): HTMLElement {
    const text = member.path.slice(member.path.indexOf('.') + 1);
    const element = createElement('button', {
      className: 'member',
      type: 'button',
      textContent: text,
    });
    element.ariaLabel = member.path;
    element.onclick = () => {
      chosen = member;
      queryElement('label code', HTMLElement, form).textContent = `${member.path}(`;
      form.hidden = false;
      given.focus();
    };
    return element;
  }

  form.onsubmit = async (event) => {
    event.preventDefault();
    const { path } = chosen;
    const answer = note(`${path}(${given.value})`);
    try {
      const hear = (...values: readonly unknown[]) => {
        note(path).textContent = show(values);
      };
      const result = await call(chosen, given.value, hear);
      if (typeof result === 'function') answer.replaceChildren(ending(() => result()));
      else answer.textContent = show(result);
    } catch (error) {
      answer.className = 'failed';
      answer.textContent = error instanceof Error ? error.message : String(error);
    }
  };

  /** A subscription or a claim lasts until the function that it answered is called. */
  function ending(end: () => void): HTMLElement {
    const element = createElement('button', { className: 'member', type: 'button' });
    setTranslatedText(element, 'end');
    element.onclick = () => {
      end();
      element.disabled = true;
    };
    return element;
  }

  /** Answers where the text of a new entry goes, above the earlier ones. */
  function note(title: string): HTMLElement {
    const text = createElement('output', { textContent: '…' });
    answers.prepend(createElement('li', {}, createElement('code', { textContent: title }), text));
    return text;
  }
}

interface Member {
  readonly path: string;
  readonly value: unknown;
}

function isPresent(name: string): boolean {
  return Reflect.get(globalThis, name) !== undefined;
}

/** Each function and value of a global, and those of the inner records that hold functions. */
function* membersOf({ path, value }: Member): Generator<Member> {
  for (const [key, inner] of Object.entries(Object(value))) {
    const member = { path: `${path}.${key}`, value: inner };
    const holdsFunctions = Object.values(Object(inner)).some((part) => typeof part === 'function');
    if (holdsFunctions) yield* membersOf(member);
    else yield member;
  }
}

/** The arguments are JSON with commas. A subscription without any gets the listener. */
function call({ path, value }: Member, given: string, listener: () => void): unknown {
  if (typeof value !== 'function') return value;
  const subscribes = /\.on[A-Z]\w*$/.test(path) && given.trim() === '';
  return subscribes ? value(listener) : value(...JSON.parse(`[${given}]`));
}

function show(value: unknown): string {
  return JSON.stringify(value, null, 2) ?? 'undefined';
}
