import type { Unsubscribe } from '../../common/signal.ts';
import {
  type BrowserChoice,
  DEFAULT_BROWSER_CHOICE,
  parseBrowserChoice,
} from './browser-choice.ts';
import {
  createOwnerDocument,
  type OwnerSettingsOptions,
  toChangeResult,
} from './owner-document.ts';
import type { BrowserChoiceResult } from './page-api.ts';

export interface BrowserChoiceStore {
  /** Returns the built-in browser if no user is signed in. */
  get(): Promise<BrowserChoice>;
  /** Stores the choice, which is unchecked input from a page. */
  put(choice: unknown): Promise<BrowserChoiceResult>;
  onChange(listener: () => void): Unsubscribe;
  ownerChanged(): void;
}

const SUBJECT = 'browser choice';

export function createBrowserChoiceStore(options: OwnerSettingsOptions): BrowserChoiceStore {
  const document = createOwnerDocument<BrowserChoice>({
    ...options,
    name: 'browser-choice',
    empty: DEFAULT_BROWSER_CHOICE,
    parse: ({ choice }) => parseBrowserChoice(choice),
    serialize: (choice) => ({ choice }),
    wording: {
      subject: SUBJECT,
      unreadable: 'browser choice could not be read; using the built-in browser',
      movedAside: 'browser choice file was unreadable; moved aside, using the built-in browser',
    },
  });

  return Object.freeze<BrowserChoiceStore>({
    async get() {
      const owner = options.owner();
      return owner ? document.read(owner) : DEFAULT_BROWSER_CHOICE;
    },
    async put(given) {
      const choice = parseBrowserChoice(given);
      if (!choice) return { ok: false, code: 'invalid-choice' };
      const change = document.mutate<BrowserChoiceResult>((before) => {
        const value = { ok: true, choice } as const;
        return before.browser === choice.browser ? { value } : { next: choice, value };
      });
      return toChangeResult(change, options.log, `${SUBJECT} change`);
    },
    onChange: document.onChange,
    ownerChanged: document.ownerChanged,
  });
}
