/** No act of a person needs more; a page that never answers must not hold a test. */
const LONGEST_ACT_MS = 30_000;

/** One view of a running browser, by its own debugging connection. */
export interface PageConnection {
  send(method: string, parameters: object): Promise<Readonly<Record<string, unknown>>>;
  /** The expression's value, awaited. */
  evaluate(expression: string): Promise<unknown>;
  close(): void;
}

/**
 * Whoever joins a page before the app has prepared it keeps the app's own scripts out of it. A view is
 * prepared when it has left its first, empty page, and the window when it holds a view.
 */
const EMPTY_PAGE = /^(about:blank|http:\/\/[\w.]+\.localhost\/view\/)/;

/** "webview" is a page that a person works with, "app" the window around it. */
export async function openPage(
  port: number,
  type: 'webview' | 'app',
  shows: (address: string) => boolean = () => true,
): Promise<PageConnection> {
  const response = await fetch(`http://127.0.0.1:${port}/json/list`);
  const targets = parseTargets(await response.json());
  const isPrepared = targets.some((entry) => entry.type === 'webview');
  const target = targets.find(
    (entry) => entry.type === type && !EMPTY_PAGE.test(entry.url) && shows(entry.url),
  );
  if (!target || !isPrepared) throw new Error(`The browser shows no such ${type}.`);

  const socket = new WebSocket(target.address);
  const limit = setTimeout(() => socket.close(), LONGEST_ACT_MS);
  const waiting = new Map<unknown, (answer: Readonly<Record<string, unknown>>) => void>();
  socket.onmessage = ({ data }) => {
    const { id, ...answer } = Object(JSON.parse(String(data)));
    waiting.get(id)?.(answer);
    waiting.delete(id);
  };
  await new Promise<void>((resolve, reject) => {
    socket.onopen = () => resolve();
    socket.onclose = () => {
      clearTimeout(limit);
      reject(new Error('The page is gone.'));
      for (const answer of waiting.values()) answer({ error: { message: 'The page is gone.' } });
    };
  });

  let lastId = 0;
  async function send(method: string, parameters: object) {
    const id = ++lastId;
    const { error, result } = await new Promise<Readonly<Record<string, unknown>>>((resolve) => {
      waiting.set(id, resolve);
      socket.send(JSON.stringify({ id, method, params: parameters }));
    });
    if (error) throw new Error(`${method}: ${Object(error).message}`);
    return Object(result);
  }

  return Object.freeze({
    send,
    async evaluate(expression: string): Promise<unknown> {
      const options = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await send('Runtime.evaluate', options);
      if (exceptionDetails) throw new Error(Object(exceptionDetails).exception?.description);
      return Object(result).value;
    },
    close: () => socket.close(),
  });
}

interface Target {
  readonly type: string;
  readonly url: string;
  readonly address: string;
}

function parseTargets(value: unknown): readonly Target[] {
  return Array.isArray(value)
    ? value.map(({ type, url, webSocketDebuggerUrl: address }) => ({ type, url, address }))
    : [];
}
