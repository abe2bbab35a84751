import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** No act of a person needs more; a page that never answers must not hold a test. */
const LONGEST_ACT_MS = 120_000;
/** One look mostly follows another, so the connection waits this long for it. */
const IDLE_MS = 500;

/**
 * Whoever joins a page before the app has prepared it keeps the app's own scripts out of it. A view is
 * prepared when it has left its first, empty page, and the window when it holds a view.
 */
const EMPTY_PAGE = /^(about:blank|http:\/\/[\w.]+\.localhost\/view\/)/;

type Values = Readonly<Record<string, unknown>>;

/** One view of a running browser, seen from outside the app. */
export interface PageConnection {
  send(method: string, parameters: object): Promise<Values>;
  /** The expression's value, awaited. */
  evaluate(expression: string): Promise<unknown>;
  close(): void;
}

/** "webview" is a page that a person works with, "app" the window around it, "page" a tab of their browser. */
export type PageKind = 'webview' | 'app' | 'page';

/** The browser on that profile must have been started with the argument `--remote-debugging-port=0`. */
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
    const session = await browser.join(target.id);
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
  /** Answers the session with this target, the same one each time. */
  join(target: string): Promise<string>;
  /** Keeps the connection open until the answer is called. */
  use(): () => void;
}

const browsers = new Map<number, Promise<BrowserConnection>>();

/** Joining a page costs more than a look at it, so those who look again and again share a connection. */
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
  settle(answer: Values): void;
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
    const { id, method, params, ...answer } = Object(JSON.parse(String(data)));
    waiting.get(id)?.settle(answer);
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
      const settle = (answer: Values) => {
        clearTimeout(limit);
        waiting.delete(id);
        resolve(answer);
      };
      const limit = setTimeout(settle, LONGEST_ACT_MS, { error: { message: 'No answer.' } });
      waiting.set(id, { session, settle });
      socket.send(JSON.stringify({ id, method, params: parameters, sessionId: session }));
      if (socket.readyState !== WebSocket.OPEN) giveUp(() => true);
    });
    if (error) throw new Error(`${method}: ${Object(error).message}`);
    return Object(result);
  }

  async function attach(target: string): Promise<string> {
    const { sessionId } = await send('Target.attachToTarget', { targetId: target, flatten: true });
    return String(sessionId);
  }

  return {
    send,
    join(target) {
      const session = sessions.get(target) ?? attach(target);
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

/** Of several windows the person looks at the latest, which stands first. */
async function listTargets(port: number, browser: BrowserConnection): Promise<readonly Target[]> {
  const { targetInfos } = await browser.send('Target.getTargets', { filter: [{}] });
  const targets = parseTargets(targetInfos);
  if (targets.filter(({ type }) => type === 'app').length < 2) return targets;
  // This list takes ten times as long, but is the one that has an order.
  const response = await fetch(`http://127.0.0.1:${port}/json/list`);
  return parseTargets(await response.json());
}

function parseTargets(value: unknown): readonly Target[] {
  return Array.isArray(value)
    ? value.map(({ targetId, id = targetId, type, url }) => ({ id, type, url }))
    : [];
}
