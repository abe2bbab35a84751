import type { Protocol } from 'devtools-protocol';
import { type Bilingual, menuLocaleOf, textsIn } from '../../common/language.ts';
import type { PageDialog } from './outer-channel.ts';
import type { View } from './view.ts';

type Opening = Protocol.Page.JavascriptDialogOpeningEvent;
type Choice = keyof typeof CHOICES;

const CHOICES = {
  enough: { zh: '不再显示', en: 'Don’t Show More' },
  cancel: { zh: '取消', en: 'Cancel' },
  ok: { zh: '确定', en: 'OK' },
} satisfies Readonly<Record<string, Bilingual>>;

const says = (site: string): Bilingual => ({ zh: `${site} 显示`, en: `${site} says` });

/** Nobody reads further, and the window would stand still. */
const LONGEST_TEXT = 100_000;
/** After so many of one document, the person can have no more of them. */
const PATIENCE = 2;
/** A script that opens so many unseen ones never ends, and would keep the page from being left. */
const ENDLESS = 200;

/**
 * What a page tells or asks by `alert`, `confirm` and `prompt`. Until that is answered its scripts
 * stand still, and so does whatever the program wants of it. So only a person who works with the page
 * is asked, and never while the program waits for the page.
 */
export interface PageDialogs {
  follow(view: View): void;
  /** Whether one waits for the person. */
  open(): boolean;
  /** Lets the page go on, as if nobody had seen the dialog. */
  dismiss(): void;
  /** Settles when the page can be left: none of its dialogs will come before the person. */
  leave(): Promise<void>;
  /** The same for all that come before the work is done. */
  during<Result>(work: () => Promise<Result>): Promise<Result>;
}

interface PageDialogsOptions {
  readonly language: string | undefined;
  /** Who asks, by the frame's address; empty for the app itself. */
  readonly siteOf: (address: string) => string;
  /** Whether the program answers it by itself. */
  readonly answers?: (dialog: Opening) => boolean;
  /** False while the program loads another page in its place. */
  readonly stays: () => boolean;
  readonly takesKeyboard: () => boolean;
  /** One has come before the person, or is gone. */
  readonly onChanged: () => void;
  /** The page goes on without a person's answer. */
  readonly onUnanswered?: (dialog: Opening) => void;
}

export function createPageDialogs(options: PageDialogsOptions): PageDialogs {
  const language = menuLocaleOf(options.language) ?? 'zh';
  const texts = textsIn(CHOICES, language);
  let view: View | undefined;
  let latest: Opening | undefined;
  let shown = false;
  /** Of the latest. */
  let choices: readonly Choice[] = [];
  /** Of the document. */
  let count = 0;
  let unseen = 0;
  let hadEnough = false;
  /** What the program waits for. */
  let works = 0;

  function hear(dialog: Opening): void {
    if (options.answers?.(dialog)) return;
    latest = dialog;
    // A page may always be left.
    const unasked = dialog.type === 'beforeunload' || hadEnough || works > 0 || !options.stays();
    if (unasked) answer(undefined);
    else void ask(dialog);
  }

  async function ask(dialog: Opening): Promise<void> {
    count += 1;
    const taken = await view?.call('showDialog', describe(dialog)).catch(() => false);
    if (latest !== dialog) return;
    if (taken) setShown(true);
    else answer(undefined);
  }

  function describe({ type, url, message, defaultPrompt = '' }: Opening): PageDialog {
    const usual: readonly Choice[] = type === 'alert' ? ['ok'] : ['cancel', 'ok'];
    choices = count > PATIENCE ? ['enough', ...usual] : usual;
    const site = options.siteOf(url);
    return {
      message: {
        title: '',
        message: site && says(site)[language],
        detail: message.slice(0, LONGEST_TEXT),
        buttons: choices.map((choice) => texts[choice]),
        defaultIndex: choices.length - 1,
        cancelIndex: choices.length - usual.length,
      },
      field: type === 'prompt' ? defaultPrompt.slice(0, LONGEST_TEXT) : undefined,
      takesKeyboard: options.takesKeyboard(),
    };
  }

  /** Nothing was chosen where nobody could choose. */
  function answer(choice: Choice | undefined, text = ''): void {
    const byItself = latest?.type === 'alert' || latest?.type === 'beforeunload';
    const accept = choice === undefined || choice === 'enough' ? byItself : choice === 'ok';
    hadEnough ||= choice === 'enough';
    if (latest && choice === undefined) options.onUnanswered?.(latest);
    latest = undefined;
    if (choice === undefined) unseen += 1;
    if (unseen === ENDLESS) {
      unseen = 0;
      view?.session.tell('Runtime.terminateExecution');
    }
    view?.session.tell('Page.handleJavaScriptDialog', { accept, promptText: text });
    setShown(false);
  }

  function setShown(now: boolean): void {
    if (shown === now) return;
    shown = now;
    options.onChanged();
  }

  /** The page has gone on without an answer, or is gone itself. */
  function forget(): void {
    if (!latest) return;
    latest = undefined;
    view?.tell('closeDialog');
    setShown(false);
  }

  function dismiss(): void {
    if (!latest) return;
    answer(undefined);
    view?.tell('closeDialog');
  }

  return {
    follow(opened) {
      view = opened;
      const { session, frameId } = opened;
      session.on('Page.javascriptDialogOpening', hear);
      session.on('Page.javascriptDialogClosed', forget);
      session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.id !== frameId) return;
        forget();
        count = 0;
        unseen = 0;
        hadEnough = false;
      });
      opened.onCrashed(forget);
      opened.onEvent((event) => {
        if (event.type !== 'dialog' || !shown) return;
        answer(event.button === undefined ? undefined : choices[event.button], event.text);
      });
    },
    open: () => shown,
    dismiss,
    async leave() {
      await view?.call('leavePage').catch(() => {});
      dismiss();
    },
    async during(work) {
      works += 1;
      dismiss();
      try {
        return await work();
      } finally {
        works -= 1;
      }
    },
  };
}
