import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Timeout for one command, so that a page that hangs cannot block a test. */
const COMMAND_TIMEOUT_MS = 120_000;
/**
 * Longest wait for the response to a mouse event. The browser sends none if the page under the mouse
 * is replaced at that moment. Tests see by the result whether a click has reached a page.
 */
const MOUSE_TIMEOUT_MS = 5000;
/** An unused connection stays open this long, because another command mostly follows. */
const IDLE_MS = 500;

/**
 * Attaching to a page before the app has prepared it would keep the app's scripts out of it. A view
 * is prepared when it has left its initial empty page, and the window when it contains a view.
 */
const EMPTY_PAGE = /^(about:blank|http:\/\/[\w.]+\.localhost\/view\/)/;

type Values = Readonly<Record<string, unknown>>;

/** A DevTools connection to one page of the app's browser. */
export interface PageConnection {
  send(method: string, parameters: object): Promise<Values>;
  /** Returns the value of the expression. If that is a promise, waits for it. */
  evaluate(expression: string): Promise<unknown>;
  close(): void;
}

/** "app" is a window of the app, "webview" a page in it, "page" a tab of the user's Chrome. */
export type PageKind = 'webview' | 'app' | 'page';

/**
 * Connects to a page of the browser that was started with the argument `--remote-debugging-port=0`.
 */
export async function openPage(
  profileDirectory: string,
  type: PageKind,
  shows: (address: string) => boolean = () => true,
): Promise<PageConnection> {
  const port = Number.parseInt(
    await readFile(join(profileDirectory, 'DevToolsActivePort'), 'utf8'),
    10,
  );
  const browser = await browserAt(port);
  const close = browser.use();
  try {
    const targets = await listTargets(port, browser);
    const isTab = type === 'page';
    const isPrepared = isTab || targets.some((entry) => entry.type === 'webview');
    const target = targets.find(
      ({ type: found, url }) => found === type && (isTab || !EMPTY_PAGE.test(url)) && shows(url),
    );
    if (!target || !isPrepared) throw new Error(`The browser shows no such ${type}.`);
    const session = await browser.attach(target.id);
    const send = (method: string, parameters: object) => browser.send(method, parameters, session);

    return Object.freeze({
      send,
      async evaluate(expression: string): Promise<unknown> {
        const options = { expression, awaitPromise: true, returnByValue: true };
        const { result, exceptionDetails } = await send('Runtime.evaluate', options);
        if (exceptionDetails) throw new Error(Object(exceptionDetails).exception?.description);
        return Object(result).value;
      },
      close,
    });
  } catch (error) {
    close();
    throw error;
  }
}

interface BrowserConnection {
  send(method: string, parameters: object, session?: string): Promise<Values>;
  /** Returns the id of the session with this target. There is one session per target. */
  attach(target: string): Promise<string>;
  /** Keeps the connection open until the returned function is called. */
  use(): () => void;
}

const browsers = new Map<number, Promise<BrowserConnection>>();

/**
 * Returns the shared connection to the browser, because attaching to a page is slower than most
 * commands.
 */
function browserAt(port: number): Promise<BrowserConnection> {
  const known = browsers.get(port);
  if (known) return known;
  const forget = () => void browsers.delete(port);
  const opened = connect(port, forget);
  browsers.set(port, opened);
  opened.catch(forget);
  return opened;
}

interface WaitingCall {
  readonly session: string | undefined;
  settle(response: Values): void;
}

async function connect(port: number, forget: () => void): Promise<BrowserConnection> {
  const about = await fetch(`http://127.0.0.1:${port}/json/version`);
  const socket = new WebSocket(Object(await about.json()).webSocketDebuggerUrl);
  const waiting = new Map<unknown, WaitingCall>();
  const sessions = new Map<unknown, Promise<string>>();
  let users = 0;
  let lastId = 0;
  let idle: NodeJS.Timeout | undefined;

  function giveUp(isLost: (call: WaitingCall) => boolean): void {
    for (const call of waiting.values()) {
      if (isLost(call)) call.settle({ error: { message: 'The page is gone.' } });
    }
  }
  socket.onmessage = ({ data }) => {
    const { id, method, params, ...response } = Object(JSON.parse(String(data)));
    waiting.get(id)?.settle(response);
    if (method !== 'Target.detachedFromTarget') return;
    sessions.delete(params.targetId);
    giveUp(({ session }) => session === params.sessionId);
  };
  await new Promise<void>((resolve, reject) => {
    socket.onopen = () => resolve();
    socket.onclose = () => {
      forget();
      reject(new Error('The browser is gone.'));
      giveUp(() => true);
    };
  });

  async function send(method: string, parameters: object, session?: string): Promise<Values> {
    const id = ++lastId;
    const { error, result } = await new Promise<Values>((resolve) => {
      const settle = (response: Values) => {
        clearTimeout(limit);
        waiting.delete(id);
        resolve(response);
      };
      const limit =
        method === 'Input.dispatchMouseEvent'
          ? setTimeout(settle, MOUSE_TIMEOUT_MS, {})
          : setTimeout(settle, COMMAND_TIMEOUT_MS, { error: { message: 'No response.' } });
      waiting.set(id, { session, settle });
      socket.send(JSON.stringify({ id, method, params: parameters, sessionId: session }));
      if (socket.readyState !== WebSocket.OPEN) giveUp(() => true);
    });
    if (error) throw new Error(`${method}: ${Object(error).message}`);
    return Object(result);
  }

  async function openSession(target: string): Promise<string> {
    const { sessionId } = await send('Target.attachToTarget', { targetId: target, flatten: true });
    return String(sessionId);
  }

  return {
    send,
    attach(target) {
      const session = sessions.get(target) ?? openSession(target);
      sessions.set(target, session);
      session.catch(() => sessions.delete(target));
      return session;
    },
    use() {
      let inUse = true;
      users += 1;
      clearTimeout(idle);
      return () => {
        if (!inUse) return;
        inUse = false;
        users -= 1;
        if (users > 0) return;
        idle = setTimeout(() => {
          forget();
          socket.close();
        }, IDLE_MS);
      };
    },
  };
}

interface Target {
  readonly id: string;
  readonly type: string;
  readonly url: string;
}

/** Returns the targets. Of several windows, the one that the user sees comes first. */
async function listTargets(port: number, browser: BrowserConnection): Promise<readonly Target[]> {
  const { targetInfos } = await browser.send('Target.getTargets', { filter: [{}] });
  const targets = parseTargets(targetInfos);
  if (targets.filter(({ type }) => type === 'app').length < 2) return targets;
  // This list is ten times slower, but only it is sorted.
  const response = await fetch(`http://127.0.0.1:${port}/json/list`);
  return parseTargets(await response.json());
}

function parseTargets(value: unknown): readonly Target[] {
  return Array.isArray(value)
    ? value.map(({ targetId, id = targetId, type, url }) => ({ id, type, url }))
    : [];
}
