/**
 * Who may send a page request, as a word. The shell holds the one table from word to test and
 * refusal; a request whose sender does not pass is refused before its handler runs.
 */
export type PageSenderRule =
  /** The main window's page, from its top frame. */
  | 'main-window'
  /** Any frame of the main window's page. */
  | 'main-window-any-frame'
  /** As 'main-window', refused in the directory picker's own words. */
  | 'directory-picker'
  /** As 'main-window', while it shows the page of the running harness. */
  | 'harness-page'
  /** As 'main-window', and that very page of the app's own is shown. */
  | 'splash-page'
  | 'login-page';

/** One request of a page, declared once for both sides. */
export interface PageRequest<Arguments extends readonly unknown[], Answer> {
  readonly channel: string;
  readonly sender: PageSenderRule;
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

export function pageRequest<Arguments extends readonly unknown[], Answer>(
  channel: string,
  sender: PageSenderRule,
  elsewhere?: Answer,
): PageRequest<Arguments, Answer> {
  return Object.freeze({ channel, sender, elsewhere });
}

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
}

/** The main process's side, as the shell gives it to each subsystem. */
export interface PageRequestRegistry {
  /** Answers a request; a handler registered later takes the place of an earlier one. */
  handle<Arguments extends readonly unknown[], Answer>(
    declaration: PageRequest<Arguments, Answer>,
    handler: (...values: readonly unknown[]) => Answer | Promise<Answer>,
  ): void;
}

/** Sends a push to the main window's page, when there is one. */
export type SendPush = <Values extends readonly unknown[]>(
  declaration: PagePush<Values>,
  ...values: Values
) => void;
