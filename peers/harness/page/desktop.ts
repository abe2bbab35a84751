import { createElement, queryElement } from './dom.ts';
import { setTranslatedText } from './texts.ts';

/** The globals that the desktop app may offer to the page. */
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

/**
 * Shows the section in which developers and tests call the functions that the app offers to the
 * page.
 */
export function showDesktop(): void {
  const globals = queryElement('#globals', HTMLElement);
  const form = queryElement('#call', HTMLFormElement);
  const values = queryElement('[name="arguments"]', HTMLInputElement, form);
  const results = queryElement('#results', HTMLElement);
  let chosen: Member = { path: '', value: undefined };

  const present = GLOBALS.filter(isPresent);
  const missing = GLOBALS.filter((name) => !isPresent(name));
  for (const name of present) {
    const members = [...membersOf({ path: name, value: Reflect.get(globalThis, name) })];
    globals.append(
      createElement(
        'section',
        {},
        createElement('h2', { textContent: name }),
        createElement('div', { className: 'members' }, ...members.map(createButton)),
      ),
    );
  }
  queryElement('#missing code', HTMLElement).textContent = missing.join('  ');

  function createButton(member: Member): HTMLElement {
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
      values.focus();
    };
    return element;
  }

  form.onsubmit = async (event) => {
    event.preventDefault();
    const { path } = chosen;
    const output = addEntry(`${path}(${values.value})`);
    try {
      const listener = (...received: readonly unknown[]) => {
        addEntry(path).textContent = format(received);
      };
      const result = await call(chosen, values.value, listener);
      if (typeof result === 'function') output.replaceChildren(createEndButton(() => result()));
      else output.textContent = format(result);
    } catch (error) {
      output.className = 'failed';
      output.textContent = error instanceof Error ? error.message : String(error);
    }
  };

  /** A subscription lasts until the function that it has returned is called. */
  function createEndButton(end: () => void): HTMLElement {
    const element = createElement('button', { className: 'member', type: 'button' });
    setTranslatedText(element, 'end');
    element.onclick = () => {
      end();
      element.disabled = true;
    };
    return element;
  }

  /** Adds an entry above the earlier ones, and returns the element for its text. */
  function addEntry(title: string): HTMLElement {
    const text = createElement('output', { textContent: '…' });
    results.prepend(createElement('li', {}, createElement('code', { textContent: title }), text));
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

/**
 * Yields each function and value of a global, and the members of inner objects that hold functions.
 */
function* membersOf({ path, value }: Member): Generator<Member> {
  for (const [key, inner] of Object.entries(Object(value))) {
    const member = { path: `${path}.${key}`, value: inner };
    const holdsFunctions = Object.values(Object(inner)).some((part) => typeof part === 'function');
    if (holdsFunctions) yield* membersOf(member);
    else yield member;
  }
}

/**
 * Calls the function with the arguments, which are JSON with commas. A subscription without any
 * gets the listener.
 */
function call({ path, value }: Member, values: string, listener: () => void): unknown {
  if (typeof value !== 'function') return value;
  const subscribes = /\.on[A-Z]\w*$/.test(path) && values.trim() === '';
  return subscribes ? value(listener) : value(...JSON.parse(`[${values}]`));
}

function format(value: unknown): string {
  return JSON.stringify(value, null, 2) ?? 'undefined';
}
