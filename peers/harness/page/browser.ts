import type { createAgentBrowserBridge } from '../../../src/browser/tabs/page.ts';
import type { AgentTabLock } from '../../../src/browser/tabs/page-api.ts';
import type { WebViewElement } from '../../../src/page-bridge/web-view/element.ts';
import { createElement, createIcon, queryElement } from './dom.ts';
import { setLiteralText, setTranslatedText, type TextKey, translate } from './texts.ts';

interface Tab {
  readonly view: WebViewElement;
  readonly entry: HTMLElement;
  readonly title: HTMLElement;
  /** Why the last address was not opened. */
  problem?: TextKey | undefined;
  /** Who uses the tab now. Absent for the user's own tabs. */
  lock?: AgentTabLock;
}

/**
 * Shows web pages beside the conversation: the user's and the agent's. Pages of the same folder
 * share their logins.
 */
export function showBrowser(folder: string): void {
  const browser = globalThis.ravkDesktop?.browser;
  const panel = queryElement('#browser', HTMLElement);
  const list = queryElement('ul', HTMLElement, panel);
  const form = queryElement('form', HTMLFormElement, panel);
  const field = queryElement('input', HTMLInputElement, form);
  const notice = queryElement('.notice', HTMLElement, panel);
  const holder = queryElement('#tab-holder', HTMLElement, panel);
  const tabs = new Set<Tab>();
  let shown: Tab | undefined;
  /** Address of the shown page, when the field showed it last. */
  let drawnAddress = '';
  /** True if the user has changed the address and has not opened it. */
  let isEdited = false;
  /** True if the field lost the focus only because the whole page did. */
  let lostWithPage = false;

  async function open(address?: string): Promise<void> {
    if (!browser) return;
    const { lease, partition } = await browser.acquire(`cwd:${folder}`);
    const tab = add(lease, partition);
    browser.onOpenRequested(lease, open);
    show(tab);
    if (address !== undefined) await go(tab, address);
    else field.focus();
  }

  /**
   * The app loads the page into the view that names the lease, and ends the lease with the view.
   */
  function add(lease: string, partition: string): Tab {
    const view = createElement('webview', { partition, src: `about:blank#${lease}` });
    const title = createElement('button', { type: 'button', className: 'one-line' });
    const end = createElement('button', { type: 'button', className: 'icon' }, createIcon('close'));
    end.dataset.label = 'closeTab';
    const tab: Tab = { view, title, entry: createElement('li', {}, title, end) };
    translate(tab.entry);
    title.onclick = () => show(tab);
    end.onclick = () => closeForUser(tab);
    view.addEventListener('change', draw);
    tabs.add(tab);
    list.append(tab.entry);
    queryElement('.views', HTMLElement, panel).append(view);
    return tab;
  }

  function close(tab: Tab): void {
    tabs.delete(tab);
    tab.entry.remove();
    tab.view.remove();
    if (shown !== tab) return;
    choose([...tabs].at(-1));
    // The panel stays closed if the user has closed it.
    if (!shown) panel.hidden = true;
  }

  function closeForUser(tab: Tab): void {
    close(tab);
    // The close button has gone with its tab.
    if (!shown || document.activeElement === document.body) returnToQuestion();
  }

  const returnToQuestion = () => queryElement('#composer textarea', HTMLTextAreaElement).focus();

  function show(tab: Tab): void {
    panel.hidden = false;
    choose(tab);
  }

  function choose(tab: Tab | undefined): void {
    shown = tab;
    drawAddress();
    draw();
  }

  /** Replaces what the user has typed. */
  function drawAddress(): void {
    drawnAddress = shown?.view.address ?? '';
    field.value = drawnAddress;
    isEdited = false;
    if (hasKeyboard()) field.select();
  }

  const hasKeyboard = () => document.activeElement === field && document.hasFocus();

  async function go(tab: Tab, address: string): Promise<void> {
    tab.problem = undefined;
    try {
      await tab.view.load(withProtocol(address));
    } catch (error) {
      // For a site that does not respond, the view shows an error page of its own.
      if (/BLOCKED|INVALID/.test(String(error))) tab.problem = 'notOpened';
    }
    draw();
  }

  /** Shows the agent's own tabs, which the user can take over. */
  function showAgentTabs(agent: ReturnType<typeof createAgentBrowserBridge>): void {
    const agentTabs = new Map<string, Tab>();
    agent.onOpen(({ lease, partition }) => {
      const tab = add(lease, partition);
      agentTabs.set(lease, tab);
      tab.lock = { lease, holder: 'agent' };
      if (panel.hidden) show(tab);
      else draw();
    });
    agent.onClose(({ lease }) => {
      const tab = agentTabs.get(lease);
      if (tab && tabs.has(tab)) close(tab);
      agentTabs.delete(lease);
    });
    agent.onLock((lock) => {
      const tab = agentTabs.get(lock.lease);
      if (!tab) return;
      tab.lock = lock;
      if (lock.handoff) show(tab);
      else draw();
    });
    queryElement('button', HTMLButtonElement, holder).onclick = () => {
      const { lock } = shown ?? {};
      if (lock?.holder === 'agent') void agent.takeOver(lock.lease);
      else if (lock) {
        void agent.giveBack(lock.lease);
        // The same button now takes the page from the agent, and a typed space would press it.
        returnToQuestion();
      }
    };
    void agent.host();
  }

  function drawLock({ lock }: Tab): void {
    holder.hidden = lock === undefined;
    form.inert = lock?.holder === 'agent';
    if (!lock) return;
    const isWithUser = lock.holder === 'user';
    setTranslatedText(
      queryElement('span', HTMLElement, holder),
      isWithUser ? (lock.handoff?.reason ?? 'usedByYou') : 'usedByAgent',
    );
    queryElement('q', HTMLElement, holder).textContent = lock.handoff?.details ?? '';
    setTranslatedText(
      queryElement('button', HTMLElement, holder),
      isWithUser ? 'handBack' : 'takeOver',
    );
  }

  function draw(): void {
    for (const { view, title, entry } of tabs) {
      const isShown = view === shown?.view;
      entry.ariaCurrent = isShown ? 'true' : null;
      // An empty page is white, also in dark mode.
      view.ariaCurrent = isShown && view.address !== '' ? 'true' : null;
      if (view.address === '') setTranslatedText(title, 'newTab');
      else setLiteralText(title, view.title || view.address);
    }
    if (!shown) return;
    drawLock(shown);
    const { view, problem } = shown;
    if (view.address !== drawnAddress && !(isEdited && hasKeyboard())) drawAddress();
    queryElement('[data-step="reload"]', HTMLElement, form).hidden = view.loading;
    queryElement('[data-step="stop"]', HTMLElement, form).hidden = !view.loading;
    const text = view.crashed ? 'pageStopped' : problem;
    notice.hidden = text === undefined;
    if (text) setTranslatedText(notice, text);
  }

  field.onblur = () => {
    lostWithPage = document.activeElement === field;
  };
  field.onfocus = () => {
    // A half-typed address stays as it is when the user returns from a dialog or another program.
    if (!isEdited || !lostWithPage) field.select();
  };
  field.oninput = () => {
    isEdited = true;
  };
  field.onkeydown = ({ key, isComposing }) => {
    if (key === 'Escape' && !isComposing) drawAddress();
  };
  panel.onkeydown = (event) => {
    if (!shown || !isCloseTabShortcut(event)) return;
    // Otherwise, the app would close its window.
    event.preventDefault();
    closeForUser(shown);
  };
  form.onsubmit = (event) => {
    event.preventDefault();
    const address = field.value.trim();
    field.blur();
    if (shown && address !== '') void go(shown, address);
  };
  for (const step of ['back', 'forward', 'reload', 'stop'] as const) {
    queryElement(`[data-step="${step}"]`, HTMLElement, form).onclick = () => shown?.view[step]();
  }
  const { agentBrowser } = globalThis.ravkDesktop ?? {};
  if (agentBrowser) showAgentTabs(agentBrowser);
  queryElement('#new-tab', HTMLElement, panel).onclick = () => open();
  for (const button of document.querySelectorAll<HTMLElement>('[data-toggle-browser]')) {
    button.hidden = !browser;
    button.onclick = () => {
      if (!panel.hidden) panel.hidden = true;
      else if (shown) show(shown);
      else void open();
    };
  }
}

/** Completes what the user has typed. The local test sites do not support "https:". */
function withProtocol(address: string): string {
  if (/^[a-z]+:/i.test(address)) return address;
  return `${/^[^/]+\.test(?:\/|$)/i.test(address) ? 'http' : 'https'}://${address}`;
}

/** Returns true for Ctrl+W, or Command+W on a Mac, also on keyboards with other letters. */
function isCloseTabShortcut({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) {
  const isW = /[a-z]/i.test(key) ? key.toLowerCase() === 'w' : code === 'KeyW';
  return isW && (ctrlKey || metaKey) && !altKey && !shiftKey;
}
