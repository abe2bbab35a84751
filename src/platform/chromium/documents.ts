import type { Protocol } from 'devtools-protocol';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { PageMessage, PrivateWorldOptions } from './bridge-channel.ts';
import { decodePlainData } from './plain-data.ts';
import type { ProtocolSession } from './protocol.ts';
import type { View } from './view.ts';

/** The isolated world of our private script in a page. */
const WORLD = 'bridge';
/** By which that script reaches the process. */
const BINDING = 'tellProcess';

/** One document that a view has shown, from its first script until it is left. */
export interface PageDocument {
  /** Runs there, beside our script, after all that was told before; nowhere once it has been left. */
  run(expression: string): Promise<void>;
  /** Of the file that our script there holds under that number; empty for one that is on no disk. */
  pathOf(file: number): Promise<string>;
  /** Called at once when it has been left already. */
  onGone(listener: () => void): Unsubscribe;
}

export interface Documents {
  /** Settles when the next document will have our script. */
  readonly installed: Promise<unknown>;
  /** The one that the view shows; nothing before the first, and after a crash. */
  current(): PageDocument | undefined;
}

/**
 * Puts our private script into every document of the view, and connects it with the process.
 *
 * The browser would do half of this by itself once `Runtime.enable` was sent. But then it also keeps
 * every object that the page logs, for as long as the page is open.
 */
export function followDocuments({
  view: { session, frameId },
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
  let current: ReturnType<typeof createDocument> | undefined;

  function leave(): void {
    const left = current;
    if (!left) return;
    current = undefined;
    onMessage({ type: 'typing', typing: false }, left);
    left.end();
  }
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== frameId) return;
    leave();
    current = createDocument(connectPrivateWorld(session, frameId));
  });
  session.on('Inspector.targetCrashed', leave);
  void session.ended.then(leave);
  session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
    // The browser says which document speaks. One that has been left is not answered any more.
    if (current && executionContextId === current.contextId()) {
      onMessage(parsePageMessage(payload), current);
    }
  });

  function createDocument(connecting: Promise<number>) {
    const gone = createSignal<[]>((error) =>
      log(`[platform] a page listener failed: ${describeError(error)}`),
    );
    let contextId: number | undefined;
    let left = false;
    async function run(expression: string): Promise<void> {
      try {
        const context = await connecting;
        if (left) return;
        await session.send('Runtime.evaluate', { contextId: context, expression, silent: true });
      } catch {
        // It has been left meanwhile.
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
        if (left) queueMicrotask(listener);
        return gone.subscribe(listener);
      },
      end() {
        left = true;
        gone.emit();
      },
    };
  }

  return { installed: addPrivateScript(session, script, options), current: () => current };
}

/** Gives our script in the document that has just begun its way to the process. Answers its world's name. */
export async function connectPrivateWorld(
  session: ProtocolSession,
  frameId: string,
): Promise<number> {
  const world = { frameId, worldName: WORLD };
  const { executionContextId } = await session.send('Page.createIsolatedWorld', world);
  await session.send('Runtime.addBinding', { name: BINDING, executionContextId });
  return executionContextId;
}

/** A stranger's page, or frame, has none of the app's powers. */
export const UNTRUSTED_PAGE_OPTIONS: PrivateWorldOptions = {
  bridge: undefined,
  isAppPage: false,
  movesWindow: false,
  shortcuts: undefined,
};

/** Into every later document of that session's process. */
export function addPrivateScript(
  session: ProtocolSession,
  script: string,
  options: PrivateWorldOptions,
): Promise<unknown> {
  return session.send('Page.addScriptToEvaluateOnNewDocument', {
    worldName: WORLD,
    source: `((options) => {${script}})(${JSON.stringify(options)})`,
  });
}

/** Beside that script, in all frames of that session's process at once, and in every later document. */
export async function runInPrivateWorlds(
  session: ProtocolSession,
  source: string,
): Promise<Protocol.Page.ScriptIdentifier> {
  const script = { worldName: WORLD, source, runImmediately: true };
  return (await session.send('Page.addScriptToEvaluateOnNewDocument', script)).identifier;
}

/** Only our private script can send here, and it keeps to the type. */
export function parsePageMessage(text: string): PageMessage {
  return decodePlainData(text) as PageMessage;
}
