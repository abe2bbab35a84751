import { showAccount } from './account.ts';
import { showBrowser } from './browser.ts';
import { createConversations } from './conversations.ts';
import { showDesktop } from './desktop.ts';
import { createElement, queryElement } from './dom.ts';
import type { SessionTitle, StartData } from './protocol.ts';
import { showSections } from './sections.ts';
import { showSettings } from './settings.ts';
import { translate } from './texts.ts';

/**
 * Shows the whole page once the agent has started: the sidebar, and the section that the address
 * names.
 */
export function openWorkspace(start: StartData): void {
  const root = queryElement('#root', HTMLElement);
  root.replaceChildren(queryElement('#workspace', HTMLTemplateElement).content);
  translate(document);

  const title = queryElement('#title', HTMLElement);
  const sessions = queryElement('#sessions', HTMLElement);

  const createEntry = ({ id, title }: SessionTitle) =>
    createElement(
      'li',
      {},
      createElement('a', {
        className: 'one-line',
        href: `#/session/${id}`,
        textContent: title,
        title,
      }),
    );
  sessions.append(...start.sessions.map(createEntry));

  const conversations = createConversations({
    models: start.models,
    onStarted(session) {
      sessions.prepend(createEntry(session));
      markCurrent();
      drawTitle();
    },
    onChanged: drawTitle,
  });

  async function follow(): Promise<void> {
    if (location.hash === '') history.replaceState(null, '', '#/new');
    const [, page, id] = location.hash.split('/');
    const sections = [...root.querySelectorAll<HTMLElement>('main > section')];
    const chosen = sections.find((section) => section.id === page) ?? sections[0];
    for (const section of sections) section.hidden = section !== chosen;
    markCurrent();
    if (chosen?.id !== 'conversation') return;
    if (id === undefined) await conversations.show({});
    else await conversations.show(page === 'session' ? { session: id } : { assistant: id });
    drawTitle();
  }

  function markCurrent(): void {
    for (const link of root.querySelectorAll<HTMLAnchorElement>('nav a')) {
      link.ariaCurrent = link.hash === location.hash ? 'page' : null;
    }
  }

  function drawTitle(): void {
    title.textContent = conversations.title();
  }

  showSections();
  showSettings(start.version);
  showBrowser(start.folder);
  showDesktop();
  showAccount();
  followTheApp();
  installSidebarToggle(root);
  installExport(() => conversations.transcript());
  addEventListener('hashchange', follow);
  for (const link of root.querySelectorAll<HTMLAnchorElement>('a[href="#/new"]')) {
    // In a new conversation, the address does not change.
    link.onclick = () => void (link.hash === location.hash && follow());
  }
  follow();
}

/** Opens the settings and conversations that the app's menu and notifications ask for. */
function followTheApp(): void {
  globalThis.ravkSettingsShortcut?.onToggle(() => {
    if (location.hash === '#/settings') history.back();
    else location.hash = '/settings';
  });
  for (const pending of [globalThis.ravkAutomation, globalThis.ravkQuestionNotifications]) {
    const open = async () => {
      const id = await pending?.takePendingSession();
      if (id) location.hash = `/session/${id}`;
    };
    pending?.onOpenSession(open);
    // The user may have clicked a notification before this page was loaded.
    void open();
  }
}

function installSidebarToggle(root: HTMLElement): void {
  const sidebar = queryElement('[data-ravk-sidebar-root]', HTMLElement);

  function draw(): void {
    const wide = localStorage.getItem('sidebar') !== 'hidden';
    root.toggleAttribute('data-sidebar-collapsed', !wide);
    sidebar.dataset.ravkSidebarWide = String(wide);
  }
  function toggle(): void {
    const hidden = root.hasAttribute('data-sidebar-collapsed');
    localStorage.setItem('sidebar', hidden ? 'shown' : 'hidden');
    draw();
  }

  const [hide, show] = root.querySelectorAll<HTMLElement>('[data-toggle-sidebar]');
  for (const [button, other] of [
    [hide, show],
    [show, hide],
  ]) {
    button?.addEventListener('click', () => {
      toggle();
      // The clicked button is hidden now, and would lose the focus.
      other?.focus();
    });
  }
  globalThis.ravkSidebarShortcut?.onToggle(toggle);
  draw();
}

/** The app's menu opens the same dialog. */
function installExport(transcript: () => string): void {
  const dialog = queryElement('#export-dialog', HTMLDialogElement);
  const text = queryElement('textarea', HTMLTextAreaElement, dialog);

  function open(): void {
    text.value = transcript();
    dialog.showModal();
    text.select();
  }
  queryElement('[data-text="copy"]', HTMLButtonElement, dialog).onclick = async () => {
    await navigator.clipboard.writeText(text.value);
    dialog.close();
  };
  queryElement('#export', HTMLButtonElement).onclick = open;
  globalThis.__orvaneAiSessionExport = { open };
}
