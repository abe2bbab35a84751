import type { Protocol } from 'devtools-protocol';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { PageMessage, PrivateWorldOptions } from './bridge-channel.ts';
import { decodePlainData } from './plain-data.ts';
import type { ProtocolSession } from './protocol.ts';
import type { View } from './view.ts';

/** Name of the isolated world in which the app's private script runs. */
const WORLD = 'bridge';
/** Name of the function through which that script sends messages to the process. */
const BINDING = 'tellProcess';

/** A document in a view or in one of its frames, connected with the process by its private script. */
export interface ConnectedPage {
  readonly view: View;
  readonly isFrame: boolean;
  /**
   * Runs code next to the private script, in the order of the calls, and waits for its promise. Does
   * nothing once the document is left.
   */
  run(expression: string): Promise<void>;
}

/** A document in a view, from its first script until the view leaves it. */
export interface PageDocument extends ConnectedPage {
  /**
   * Returns the path of a file that the private script holds under this number, or "" if it is not
   * on a disk.
   */
  pathOf(file: number): Promise<string>;
  /** Calls the listener when the document is left, or right away if it already was. */
  onGone(listener: () => void): Unsubscribe;
}

export interface Documents {
  /** Resolves when every later document will run the private script. */
  readonly installed: Promise<unknown>;
  /**
   * Returns the document that the view shows, or undefined before the first one and after a crash.
   */
  current(): PageDocument | undefined;
}

/**
 * Runs the private script in every document of the view, and connects it with the process.
 *
 * `Runtime.enable` would make this simpler. But then the browser also keeps every object that the
 * page logs for as long as the page is open.
 */
export function followDocuments({
  view,
  script,
  options,
  onMessage,
  log,
}: {
  readonly view: View;
  readonly script: string;
  readonly options: PrivateWorldOptions;
  readonly onMessage: (message: PageMessage, document: PageDocument) => void;
  readonly log: Log;
}): Documents {
  const { session, frameId } = view;
  let current: ReturnType<typeof createDocument> | undefined;

  function leave(): void {
    const isLeft = current;
    if (!isLeft) return;
    current = undefined;
    onMessage({ type: 'keyboard', report: { type: 'gone' } }, isLeft);
    isLeft.end();
  }
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== frameId) return;
    leave();
    current = createDocument(connectPrivateWorld(session, frameId));
  });
  session.on('Inspector.targetCrashed', leave);
  void session.ended.then(leave);
  session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
    // Ignores messages from documents that were left.
    if (current && executionContextId === current.contextId()) {
      onMessage(parsePageMessage(payload), current);
    }
  });

  function createDocument(connecting: Promise<number>) {
    const left = createSignal<[]>((error) =>
      log(`[platform] a page listener failed: ${describeError(error)}`),
    );
    let contextId: number | undefined;
    let isLeft = false;
    async function run(expression: string): Promise<void> {
      try {
        const context = await connecting;
        if (isLeft) return;
        await runInContext(session, context, expression);
      } catch {
        // The document was left meanwhile.
      }
    }
    connecting.then(
      (context) => {
        contextId = context;
      },
      () => {},
    );
    void run('connect()');
    return {
      view,
      isFrame: false,
      contextId: () => contextId,
      run,
      async pathOf(file: number) {
        const { result } = await session.send('Runtime.evaluate', {
          contextId: await connecting,
          expression: `takeFile(${file})`,
        });
        const { objectId = '' } = result;
        return (await session.send('DOM.getFileInfo', { objectId })).path;
      },
      onGone(listener: () => void) {
        if (isLeft) queueMicrotask(listener);
        return left.subscribe(listener);
      },
      end() {
        isLeft = true;
        left.emit();
      },
    };
  }

  return { installed: addPrivateScript(session, script, options), current: () => current };
}

/**
 * Connects the private script of a new document with the process, and returns the ID of its
 * isolated world.
 */
export async function connectPrivateWorld(
  session: ProtocolSession,
  frameId: string,
): Promise<number> {
  const world = { frameId, worldName: WORLD };
  const { executionContextId } = await session.send('Page.createIsolatedWorld', world);
  await session.send('Runtime.addBinding', { name: BINDING, executionContextId });
  return executionContextId;
}

/** Runs code in a private world, and waits for its promise. */
export async function runInContext(
  session: ProtocolSession,
  contextId: number,
  expression: string,
): Promise<void> {
  const options = { silent: true, awaitPromise: true };
  await session.send('Runtime.evaluate', { contextId, expression, ...options });
}

/** Options for web pages and for frames, which cannot use any function of the app. */
export const UNTRUSTED_PAGE_OPTIONS: PrivateWorldOptions = {
  bridge: undefined,
  isAppPage: false,
  movesWindow: false,
  shortcuts: undefined,
};

/**
 * Adds the private script to every later document in the session's process, and on request to the
 * current ones.
 */
export function addPrivateScript(
  session: ProtocolSession,
  script: string,
  options: PrivateWorldOptions,
  runImmediately = false,
): Promise<unknown> {
  return session.send('Page.addScriptToEvaluateOnNewDocument', {
    worldName: WORLD,
    source: `((options) => {${script}})(${JSON.stringify(options)})`,
    runImmediately,
  });
}

/**
 * Runs code next to the private script, in all current and later documents of the session's
 * process.
 */
export async function runInPrivateWorlds(
  session: ProtocolSession,
  source: string,
): Promise<Protocol.Page.ScriptIdentifier> {
  const script = { worldName: WORLD, source, runImmediately: true };
  return (await session.send('Page.addScriptToEvaluateOnNewDocument', script)).identifier;
}

/** Trusts the type, because only the private script can send these messages. */
export function parsePageMessage(text: string): PageMessage {
  return decodePlainData(text) as PageMessage;
}
