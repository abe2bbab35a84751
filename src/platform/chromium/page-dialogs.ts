import type { Protocol } from 'devtools-protocol';
import { type Bilingual, menuLocaleOf, textsIn } from '../../common/language.ts';
import type { AppLanguage } from './language.ts';
import type { PageDialog } from './outer-channel.ts';
import type { View } from './view.ts';

type OpenedDialog = Protocol.Page.JavascriptDialogOpeningEvent;
type ButtonName = keyof typeof BUTTON_TEXTS;

const BUTTON_TEXTS = {
  block: { zh: '阻止更多对话框', en: 'Block More Dialogs' },
  cancel: { zh: '取消', en: 'Cancel' },
  ok: { zh: '确定', en: 'OK' },
} satisfies Readonly<Record<string, Bilingual>>;

const titleOf = (site: string): Bilingual => ({ zh: `${site} 显示`, en: `${site} says` });

/** Limit in characters. A longer text would freeze the window. */
const TEXT_LIMIT = 100_000;
/** After this number of dialogs in one document, the user can block more of them. */
const DIALOGS_BEFORE_BLOCKING = 2;
/**
 * A script that opens this number of unseen dialogs is endless, and would keep the page from being
 * left.
 */
const UNSEEN_LIMIT = 200;

/**
 * Handles `alert`, `confirm` and `prompt` of a page. An open dialog stops the page's scripts, and
 * everything that the agent does there. So dialogs are only shown while the user works with the
 * page, and never while the agent or the app waits for it.
 */
export interface PageDialogs {
  follow(view: View): void;
  /** Returns true while a dialog waits for the user. */
  open(): boolean;
  /** Closes the open dialog as if the user had not seen it, so that the page continues. */
  dismiss(): void;
  /** Resolves when the page can be left. No more of its dialogs are shown from then on. */
  leave(): Promise<void>;
  /** Runs the work, and closes all dialogs that the page opens meanwhile. */
  during<Result>(work: () => Promise<Result>): Promise<Result>;
}

interface PageDialogsOptions {
  readonly language: AppLanguage;
  /**
   * Returns the site to name in the dialog, by the frame's address. Returns "" for the app itself.
   */
  readonly siteOf: (address: string) => string;
  /** Returns true if the app has handled the dialog itself. */
  readonly handle?: (dialog: OpenedDialog) => boolean;
  /** Returns false while the app replaces the page with another one. */
  readonly isStaying: () => boolean;
  readonly takesFocus: () => boolean;
  /** Called when a dialog was shown or closed. */
  readonly onChanged: () => void;
  /** Called when a dialog was closed without the user. */
  readonly onDismissed?: (dialog: OpenedDialog) => void;
}

export function createPageDialogs(options: PageDialogsOptions): PageDialogs {
  let view: View | undefined;
  let latest: OpenedDialog | undefined;
  /** ID of the dialog that was shown last. */
  let id = 0;
  let isShown = false;
  /** Buttons of the latest dialog. */
  let buttons: readonly ButtonName[] = [];
  /** Number of dialogs that the document has opened. */
  let count = 0;
  let unseen = 0;
  let isBlocked = false;
  /** Number of unfinished calls of `during`. */
  let activeWork = 0;

  function onOpening(dialog: OpenedDialog): void {
    if (options.handle?.(dialog)) return;
    latest = dialog;
    // A page cannot prevent the app or the user from leaving it.
    const isSkipped =
      dialog.type === 'beforeunload' || isBlocked || activeWork > 0 || !options.isStaying();
    if (isSkipped) close(undefined);
    else void showDialog(dialog);
  }

  async function showDialog(dialog: OpenedDialog): Promise<void> {
    count += 1;
    id += 1;
    const isVisible = await view?.call('showDialog', describe(dialog)).catch(() => false);
    if (latest !== dialog) return;
    if (isVisible) setShown(true);
    else close(undefined);
  }

  function describe({ type, url, message, defaultPrompt = '' }: OpenedDialog): PageDialog {
    const standardButtons: readonly ButtonName[] = type === 'alert' ? ['ok'] : ['cancel', 'ok'];
    const language = menuLocaleOf(options.language.tag) ?? 'zh';
    const texts = textsIn(BUTTON_TEXTS, language);
    buttons = count > DIALOGS_BEFORE_BLOCKING ? ['block', ...standardButtons] : standardButtons;
    const site = options.siteOf(url);
    return {
      id,
      message: {
        title: '',
        message: site && titleOf(site)[language],
        detail: message.slice(0, TEXT_LIMIT),
        buttons: buttons.map((choice) => texts[choice]),
        defaultIndex: buttons.length - 1,
        cancelIndex: buttons.length - standardButtons.length,
      },
      field: type === 'prompt' ? defaultPrompt.slice(0, TEXT_LIMIT) : undefined,
      takesFocus: options.takesFocus(),
    };
  }

  /** Closes the dialog. Without a choice, it counts as unseen. */
  function close(choice: ButtonName | undefined, text = ''): void {
    const isAccepted = latest?.type === 'alert' || latest?.type === 'beforeunload';
    const accept = choice === undefined || choice === 'block' ? isAccepted : choice === 'ok';
    isBlocked ||= choice === 'block';
    if (latest && choice === undefined) options.onDismissed?.(latest);
    latest = undefined;
    if (choice === undefined) unseen += 1;
    if (unseen === UNSEEN_LIMIT) {
      unseen = 0;
      view?.session.tell('Runtime.terminateExecution');
    }
    view?.session.tell('Page.handleJavaScriptDialog', { accept, promptText: text });
    setShown(false);
  }

  function setShown(now: boolean): void {
    if (isShown === now) return;
    isShown = now;
    options.onChanged();
  }

  /** Call when the dialog has closed by itself, or the page is gone. */
  function forget(): void {
    if (!latest) return;
    latest = undefined;
    view?.tell('closeDialog');
    setShown(false);
  }

  function dismiss(): void {
    if (!latest) return;
    close(undefined);
    view?.tell('closeDialog');
  }

  return {
    follow(opened) {
      view = opened;
      const { session, frameId } = opened;
      session.on('Page.javascriptDialogOpening', onOpening);
      session.on('Page.javascriptDialogClosed', forget);
      session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.id !== frameId) return;
        forget();
        count = 0;
        unseen = 0;
        isBlocked = false;
      });
      opened.onCrashed(forget);
      opened.onEvent((event) => {
        // The event may arrive before `showDialog` has returned.
        if (event.type !== 'dialog' || event.id !== id || !latest) return;
        close(event.button === undefined ? undefined : buttons[event.button], event.text);
      });
    },
    open: () => isShown,
    dismiss,
    async leave() {
      await view?.call('leavePage').catch(() => {});
      dismiss();
    },
    async during(work) {
      activeWork += 1;
      dismiss();
      try {
        return await work();
      } finally {
        activeWork -= 1;
      }
    },
  };
}
