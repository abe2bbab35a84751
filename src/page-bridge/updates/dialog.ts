import type { Language } from '../../common/language.ts';
import type { UpdateStatus } from '../../updates/page-api.ts';
import {
  createElement,
  focus,
  setText,
  setVisible,
  toggleAttribute,
} from '../closed-shadow-tree.ts';
import { createModal } from '../modal.ts';
import css from './dialog.css' with { type: 'text' };
import type { OpenDialogRequest } from './dialog-route.ts';
import { UPDATE_DIALOG_COPY, updateDialogText, updateDialogView } from './dialog-view.ts';
import { createInstallation } from './installation.ts';

/** Dialog for an update check that the user has started. */
export interface UpdateDialog {
  /** Element to add to the page. The dialog is drawn only after that. */
  readonly host: HTMLElement;
  open(request: OpenDialogRequest): void;
  setStatus(status: UpdateStatus): void;
  /** Draws the dialog again, in the current language. */
  render(): void;
}

export function createUpdateDialog(options: {
  readonly locale: () => Language;
  /** Returns the address of the app's icon, or undefined if the page has none. */
  readonly iconUrl: () => string | undefined;
  readonly actions: {
    check(): Promise<UpdateStatus>;
    install(): Promise<unknown>;
    openDownloadPage(): Promise<unknown>;
  };
}): UpdateDialog {
  const { locale, iconUrl, actions } = options;
  let status: UpdateStatus | undefined;
  /**
   * Number of pushes so far. A push is newer than the result of a check that was requested before
   * it.
   */
  let pushes = 0;
  let isOpen = false;
  let checking = false;
  let requestFailed = false;
  const installation = createInstallation(actions.install, render);
  /** Action of the button. */
  let offered: string | undefined;
  let iconAddress: string | undefined;
  let iconFailed = false;

  const icon = createElement('img', { className: 'icon', alt: '' });
  const message = createElement('p', { className: 'message' });
  const progress = createElement('progress', { max: 100 });
  const hint = createElement('p', { className: 'hint' });
  const downloadPage = createElement('button', { className: 'link', type: 'button' });
  const action = createElement('button', { className: 'action', type: 'button' });
  const foot = createElement('div', { className: 'foot' }, downloadPage, action);
  const text = createElement('div', { className: 'text' }, message, progress, hint);
  const modal = createModal({
    id: 'ravk-desktop-update-dialog-root',
    css,
    content: [icon, text, foot],
    onDismiss: close,
  });
  const { host, dialog } = modal;

  const currentView = () =>
    updateDialogView(status, {
      opening: checking,
      requestFailed,
      installing: installation.running,
    });

  function render(): void {
    if (!isOpen || !host.isConnected) return;
    const language = locale();
    const copy = UPDATE_DIALOG_COPY[language];
    const view = currentView();
    const button = view.actions[0];

    toggleAttribute(dialog, 'lang', language);
    toggleAttribute(dialog, 'aria-label', copy.title);
    toggleAttribute(dialog, 'data-tone', view.tone);
    toggleAttribute(message, 'role', view.tone === 'error' ? 'alert' : 'status');
    toggleAttribute(message, 'aria-busy', String(view.tone === 'busy'));
    setText(message, updateDialogText(view.message, language));
    toggleAttribute(progress, 'value', String(view.percent ?? 0));
    setVisible(progress, view.percent !== undefined);
    setText(hint, view.hint && updateDialogText(view.hint, language));
    setText(downloadPage, view.downloadPage ? copy.download_page : undefined);
    setText(action, button && copy[button.label]);
    toggleAttribute(action, 'data-action', button?.id);
    toggleAttribute(action, 'data-variant', button?.variant);
    toggleAttribute(action, 'disabled', button?.disabled ? '' : undefined);
    setVisible(foot, button !== undefined);
    drawIcon();

    const last = button && !button.disabled ? action : undefined;
    // Moves the focus away, so that a user who is about to close the dialog with Enter does not
    // restart the app.
    if (modal.shown && button?.id === 'install' && offered !== 'install') focus(dialog);
    offered = button?.id;
    modal.show(view.downloadPage ? downloadPage : last, last);
  }

  function drawIcon(): void {
    const address = iconFailed ? undefined : iconUrl();
    if (address !== iconAddress) toggleAttribute(icon, 'src', address);
    iconAddress = address;
    setVisible(icon, address !== undefined);
  }

  async function check(): Promise<void> {
    if (checking) return;
    checking = true;
    requestFailed = false;
    render();
    const pushesBefore = pushes;
    try {
      const result = await actions.check();
      if (pushes === pushesBefore) status = result;
    } catch (error) {
      requestFailed = true;
      console.error('[updater] unable to check for updates', error);
    } finally {
      checking = false;
      render();
    }
  }

  async function showDownloadPage(): Promise<void> {
    try {
      await actions.openDownloadPage();
    } catch (error) {
      console.warn('[updater] unable to open the download page', error);
    }
  }

  function close(): void {
    if (!modal.shown || installation.running) return;
    isOpen = false;
    modal.close();
  }

  downloadPage.addEventListener('click', showDownloadPage);
  action.addEventListener('click', () => {
    const id = currentView().actions[0]?.id;
    if (id === 'install') void installation.start();
    else if (id === 'retry') void check();
    else close();
  });
  icon.addEventListener('error', () => {
    iconFailed = true;
    render();
  });

  return Object.freeze<UpdateDialog>({
    host,
    open(request) {
      if (!isOpen) requestFailed = false;
      isOpen = true;
      if (request.check) void check();
      // `check` does nothing if a check is already running.
      render();
    },
    setStatus(changed) {
      pushes += 1;
      status = changed;
      requestFailed = false;
      installation.setStatus(changed);
      render();
    },
    render,
  });
}
