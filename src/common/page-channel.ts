import type { Unsubscribe } from './signal.ts';

/**
 * Which pages may send a request. The shell maps each rule to a check and an error message, and
 * refuses other pages before the request's handler runs.
 */
export type PageSenderRule =
  /** Top frame of the main window's page. */
  | 'main-window'
  /** The main window's page, even if its harness has just ended: it may still have data to save. */
  | 'shown-page'
  /** Any frame of the main window's page. */
  | 'main-window-any-frame'
  /** Top frame of any page that belongs to the app or to the harness. */
  | 'own-page'
  /** 'directory-picker' and 'locale' are like 'main-window', but have their own error messages. */
  | 'directory-picker'
  | 'locale'
  /** Like 'main-window', but only while it shows the page of the running harness. */
  | 'harness-page'
  /** Top frame of the in-window menu on Windows. */
  | 'windows-menu-page'
  /** Either 'windows-menu-page' or 'main-window'. */
  | 'menu'
  /** Like 'main-window', but only for this page of the app. Others get the request's `fallback`. */
  | 'splash-page'
  | 'login-page'
  | 'web-import-page';

/** Declares a request from a page to the main process, with types for both sides. */
export interface PageRequest<Arguments extends readonly unknown[], Result> {
  readonly channel: string;
  readonly sender: PageSenderRule;
  /** Maximum number of arguments. */
  readonly count: number;
  /** Result for pages that the request is not meant for. They get no error. */
  readonly fallback: Result | undefined;
  /** Exists only as a type. The main process receives unknown values and must parse them. */
  readonly arguments?: Arguments;
}

/** Declares a message from the main process to the main window's page. */
export interface PagePush<Values extends readonly unknown[]> {
  readonly channel: string;
  readonly values?: Values;
}

export function pageRequest<Arguments extends readonly [], Result>(
  channel: string,
  sender: PageSenderRule,
  count?: 0,
  fallback?: Result,
): PageRequest<Arguments, Result>;
export function pageRequest<Arguments extends readonly unknown[], Result>(
  channel: string,
  sender: PageSenderRule,
  count: ArgumentCount<Arguments>,
  fallback?: Result,
): PageRequest<Arguments, Result>;
export function pageRequest(
  channel: string,
  sender: PageSenderRule,
  count = 0,
  fallback?: unknown,
): PageRequest<readonly unknown[], unknown> {
  return Object.freeze({ channel, sender, count, fallback });
}

/** Number of arguments, including the optional ones. */
export type ArgumentCount<Arguments extends readonly unknown[]> = Required<Arguments>['length'];

export function pagePush<Values extends readonly unknown[] = []>(
  channel: string,
): PagePush<Values> {
  return Object.freeze({ channel });
}

/**
 * Sends requests to the main process and receives its pushes. If a request fails, the error
 * contains only the main process's message.
 */
export interface PageChannel {
  request<Arguments extends readonly unknown[], Result>(
    declaration: PageRequest<Arguments, Result>,
    ...values: Arguments
  ): Promise<Result>;
  /** Calls the listener on every push, until the returned function is called. */
  subscribe<Values extends readonly unknown[]>(
    declaration: PagePush<Values>,
    listener: (...values: Values) => void,
  ): () => void;
  /** Returns the path of a file that the user dropped or chose, or "" for one made by a script. */
  pathOf(file: object): Promise<string>;
}

/**
 * Creates the methods of a page global that only forward a request. They drop extra arguments: a
 * method that is used as an event listener also receives the event, which cannot be sent.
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
    infer Result
  >
    ? (...values: Arguments) => Promise<Result>
    : never;
};

/** The main process's side of requests, where each subsystem registers its handlers. */
export interface PageRequestRegistry {
  /**
   * Registers the handler of a request, and replaces an earlier one. The handler must parse
   * `values`, because a page can send anything.
   */
  handle<Arguments extends readonly unknown[], Result>(
    declaration: PageRequest<Arguments, Result>,
    handler: (values: readonly unknown[], sender: RequestSender) => Result | Promise<Result>,
  ): void;
}

/** The document that sent a request. All requests from one document have the same object. */
export interface RequestSender {
  readonly address: string;
  /** Sends a push to this document only. Does nothing once the document is gone. */
  readonly push: SendPush;
  /** Returns a URL from which this document can fetch the file, until the document is gone. */
  createFileUrl(path: string): string;
  /** Calls the listener when the document is left, crashes or closes. At once if already gone. */
  onGone(listener: () => void): Unsubscribe;
}

/** Sends a push to a page. Does nothing if there is no page. */
export type SendPush = <Values extends readonly unknown[]>(
  declaration: PagePush<Values>,
  ...values: Values
) => void;
