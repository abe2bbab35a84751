import { randomUUID } from 'node:crypto';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PagePush } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import type { Page, PageBridgeOptions, PageRequestHandler, PageSender } from '../platform.ts';
import type {
  PageBeginning,
  PageMessage,
  PrivateWorldOptions,
  ProcessMessage,
} from './bridge-channel.ts';
import { decodePlainData, encodePlainData } from './plain-data.ts';
import type { ProtocolSession } from './protocol.ts';

/** The isolated world of our private script in a page. */
const WORLD = 'bridge';

export interface PageBridgeParts {
  readonly view: ProtocolSession;
  readonly frameId: string;
  readonly page: Page;
  readonly options: PageBridgeOptions;
  readonly scripts: { readonly privateWorld: string; readonly pageWorld: string };
  /** The window is moved by the top of its page. */
  readonly movesWindow: boolean;
  readonly handlerOf: (channel: string) => PageRequestHandler | undefined;
  readonly onMessage: (message: Exclude<PageMessage, { readonly type: 'request' }>) => void;
  readonly log: Log;
}

export interface PageBridge {
  /** Settles when the next page will have the bridge. */
  readonly installed: Promise<unknown>;
  /** The one that the view shows; nothing between two of them. */
  document(): PageSender | undefined;
  /** Answers the one question for which a page waits; false when the dialog is another. */
  begin(dialog: { readonly frameId: string; readonly message: string }): boolean;
}

/** One document of the page, from its first script until it is left. */
interface BridgedDocument {
  readonly contextId: number;
  readonly sender: PageSender;
  tell(message: ProcessMessage): void;
  end(): void;
}

/** Connects every page that the view will show with the process, before the page's own scripts. */
export function installPageBridge(parts: PageBridgeParts): PageBridge {
  const { view, frameId, page, options, scripts, log } = parts;
  // Words that only the two scripts know, and the page's own world only until the page begins.
  const beginning = randomUUID();
  const handOver = randomUUID();
  let current: BridgedDocument | undefined;

  const privateOptions: PrivateWorldOptions = {
    beginning,
    handOver,
    movesWindow: parts.movesWindow,
  };
  const installed = Promise.all([
    view.send('Runtime.addBinding', { name: 'tellProcess', executionContextName: WORLD }),
    view.send('Page.addScriptToEvaluateOnNewDocument', {
      worldName: WORLD,
      source: `((options) => {${scripts.privateWorld}})(${JSON.stringify(privateOptions)})`,
    }),
    view.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `((handOver, runBridgeScript) => {${scripts.pageWorld}})('${handOver}', function (host) {${options.script}\n})`,
    }),
  ]);

  function leave(): void {
    const left = current;
    current = undefined;
    left?.end();
  }
  view.on('Runtime.executionContextsCleared', leave);
  view.on('Inspector.targetCrashed', leave);
  void view.ended.then(leave);
  view.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name !== WORLD || context.auxData?.frameId !== frameId) return;
    leave();
    current = createDocument(context.id);
  });
  view.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
    // The browser says which document speaks. One that has been left is not answered any more.
    if (!current || executionContextId !== current.contextId) return;
    const message = parsePageMessage(payload);
    if (message.type === 'request') void answer(message, current);
    else parts.onMessage(message);
  });

  function createDocument(contextId: number): BridgedDocument {
    const gone = createSignal<[]>((error) =>
      log(`[platform] a page listener failed: ${describeError(error)}`),
    );
    let left = false;
    function tell(message: ProcessMessage): void {
      if (left) return;
      const text = JSON.stringify(encodePlainData(message));
      view.tell('Runtime.evaluate', { contextId, expression: `receive(${text})`, silent: true });
    }
    return {
      contextId,
      tell,
      sender: Object.freeze({
        page,
        mainFrame: true,
        get address() {
          return page.address;
        },
        push({ channel }: PagePush<readonly unknown[]>, ...values: readonly unknown[]) {
          tell({ type: 'push', channel, values });
        },
        onGone(listener: () => void) {
          if (left) queueMicrotask(listener);
          return gone.subscribe(listener);
        },
      }),
      end() {
        left = true;
        gone.emit();
      },
    };
  }

  async function answer(
    { id, channel, values }: Extract<PageMessage, { readonly type: 'request' }>,
    { sender, tell }: BridgedDocument,
  ): Promise<void> {
    try {
      const handler = parts.handlerOf(channel);
      if (!handler) throw new Error(`Nobody answers "${channel}".`);
      tell({ type: 'answer', id, value: await handler(sender, values) });
    } catch (error) {
      tell({ type: 'refusal', id, message: describeError(error) });
    }
  }

  function initialData(): unknown {
    try {
      return options.initialData(page);
    } catch (error) {
      log(`[platform] a page begins without its data: ${describeError(error)}`);
      return null;
    }
  }

  return {
    installed,
    document: () => current?.sender,
    begin(dialog) {
      if (dialog.message !== beginning || dialog.frameId !== frameId) return false;
      const answer: PageBeginning = {
        address: page.address,
        arguments: options.arguments,
        initialData: initialData(),
      };
      view.tell('Page.handleJavaScriptDialog', {
        accept: true,
        promptText: encodePlainData(answer),
      });
      return true;
    },
  };
}

/** Only our private script can send here, and it keeps to the type. */
function parsePageMessage(text: string): PageMessage {
  return decodePlainData(text) as PageMessage;
}
