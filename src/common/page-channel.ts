import type { Unsubscribe } from './signal.ts';

/**
 * Who may send a page request, as a word. The shell holds the one table from word to test and
 * refusal; a request whose sender does not pass is refused before its handler runs.
 */
export type PageSenderRule =
  /** The main window's page, from its top frame. */
  | 'main-window'
  /** The same page also when its harness has just ended: it has something to save. */
  | 'shown-page'
  /** Any frame of the main window's page. */
  | 'main-window-any-frame'
  /** The top frame of any page of the app's own, or of the harness. */
  | 'own-page'
  /** As 'main-window', refused in words of their own. */
  | 'directory-picker'
  | 'locale'
  /** As 'main-window', while it shows the page of the running harness. */
  | 'harness-page'
  /** The in-window menu's page on Windows, from its top frame. */
  | 'windows-menu-page'
  /** That one, or as 'main-window'. */
  | 'menu'
  /** As 'main-window', and that very page of the app's own is shown. */
  | 'splash-page'
  | 'login-page'
  | 'web-import-page';

/** One request of a page, declared once for both sides. */
export interface PageRequest<Arguments extends readonly unknown[], Answer> {
  readonly channel: string;
  readonly sender: PageSenderRule;
  /** How many arguments there are at most. */
  readonly count: number;
  /** What a page that the request does not belong to is answered; it is not an error there. */
  readonly elsewhere: Answer | undefined;
  /** Only types: what the page sends. The main process gets it as unknown values and parses them. */
  readonly arguments?: Arguments;
}

/** One push from the main process to the main window's page. */
export interface PagePush<Values extends readonly unknown[]> {
  readonly channel: string;
  readonly values?: Values;
}

export function pageRequest<Arguments extends readonly [], Answer>(
  channel: string,
  sender: PageSenderRule,
  count?: 0,
  elsewhere?: Answer,
): PageRequest<Arguments, Answer>;
export function pageRequest<Arguments extends readonly unknown[], Answer>(
  channel: string,
  sender: PageSenderRule,
  count: ArgumentCount<Arguments>,
  elsewhere?: Answer,
): PageRequest<Arguments, Answer>;
export function pageRequest(
  channel: string,
  sender: PageSenderRule,
  count = 0,
  elsewhere?: unknown,
): PageRequest<readonly unknown[], unknown> {
  return Object.freeze({ channel, sender, count, elsewhere });
}

/** With those that may be left out. */
export type ArgumentCount<Arguments extends readonly unknown[]> = Required<Arguments>['length'];

export function pagePush<Values extends readonly unknown[] = []>(
  channel: string,
): PagePush<Values> {
  return Object.freeze({ channel });
}

/**
 * The page's side, as the page bridge gives it to each subsystem's bridge module. A rejection
 * carries the main process's message and nothing else.
 */
export interface PageChannel {
  request<Arguments extends readonly unknown[], Answer>(
    declaration: PageRequest<Arguments, Answer>,
    ...values: Arguments
  ): Promise<Answer>;
  /** Calls the listener on every push, until the answered function is called. */
  subscribe<Values extends readonly unknown[]>(
    declaration: PagePush<Values>,
    listener: (...values: Values) => void,
  ): () => void;
  /** Where a dropped or chosen file lies on the disk; empty for one that a script has made. */
  pathOf(file: object): Promise<string>;
}

/**
 * The members of a page global that only pass a request on, from the declarations of a subsystem. As
 * a listener such a member is also called with the event, which no request could carry.
 */
export function createRequestMethods<
  Declarations extends Readonly<Record<string, PageRequest<readonly unknown[], unknown>>>,
>(channel: PageChannel, declarations: Declarations): RequestMethods<Declarations>;
export function createRequestMethods(
  channel: PageChannel,
  declarations: Readonly<Record<string, PageRequest<readonly unknown[], unknown>>>,
) {
  return Object.fromEntries(
    Object.entries(declarations).map(([name, declaration]) => [
      name,
      (...values: readonly unknown[]) =>
        channel.request(declaration, ...values.slice(0, declaration.count)),
    ]),
  );
}

export type RequestMethods<Declarations> = {
  readonly [Name in keyof Declarations]: Declarations[Name] extends PageRequest<
    infer Arguments,
    infer Answer
  >
    ? (...values: Arguments) => Promise<Answer>
    : never;
};

/** The main process's side, as the shell gives it to each subsystem. */
export interface PageRequestRegistry {
  /**
   * Answers a request; a handler registered later takes the place of an earlier one. The values are
   * whatever the page sent.
   */
  handle<Arguments extends readonly unknown[], Answer>(
    declaration: PageRequest<Arguments, Answer>,
    handler: (values: readonly unknown[], sender: RequestSender) => Answer | Promise<Answer>,
  ): void;
}

/** The document that asks, the same object for all of its requests. */
export interface RequestSender {
  readonly address: string;
  /** Reaches this document alone, and nothing once it has gone. */
  readonly push: SendPush;
  /** Answers an address at which the document can fetch the file, as long as it is there. */
  lendFile(path: string): string;
  /** It was left, crashed or closed; called at once when that has happened already. */
  onGone(listener: () => void): Unsubscribe;
}

/** Sends a push to a page, when there is one. */
export type SendPush = <Values extends readonly unknown[]>(
  declaration: PagePush<Values>,
  ...values: Values
) => void;
