import { randomUUID } from 'node:crypto';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PagePush } from '../../common/page-channel.ts';
import type { Page, PageBridgeOptions, PageRequestHandler, PageSender } from '../platform.ts';
import type {
  PageBridgeSecrets,
  PageMessage,
  PageStartData,
  ProcessMessage,
  Shortcuts,
} from './bridge-channel.ts';
import { type Documents, followDocuments, type PageDocument } from './documents.ts';
import { encodePlainData, joinParts, packParts, serializePlainData } from './plain-data.ts';
import type { TemporaryUrls } from './temporary-urls.ts';
import type { View } from './view.ts';

export interface PageBridgeDependencies {
  readonly view: View;
  readonly page: Page;
  readonly options: PageBridgeOptions;
  readonly scripts: { readonly privateWorld: string; readonly pageWorld: string };
  /** True if the user moves the window by the top of this page. */
  readonly movesWindow: boolean;
  readonly shortcuts: Shortcuts | undefined;
  readonly handlerOf: (channel: string) => PageRequestHandler | undefined;
  /** Called with each message that the bridge does not answer itself. */
  readonly onMessage: (
    message: Exclude<PageMessage, { readonly type: 'request' }>,
    document: PageDocument,
  ) => void;
  readonly createTemporaryUrl: TemporaryUrls['create'];
  readonly log: Log;
}

export interface PageBridge {
  /** Resolves when every later page will have the bridge. */
  readonly installed: Promise<unknown>;
  /** Returns the document that the view shows, or undefined if there is none. */
  document(): PageSender | undefined;
  /**
   * Sends a new page its start data, if the dialog is the bridge's request for it. Returns false
   * for any other dialog. The request is a dialog because nothing else makes a page wait for the
   * response.
   */
  handleStartRequest(dialog: { readonly frameId: string; readonly message: string }): boolean;
}

/** Connects every later page in the view with the process, before the page's own scripts run. */
export function installPageBridge(dependencies: PageBridgeDependencies): PageBridge {
  const { view, page, options, scripts, log } = dependencies;
  const { session, frameId } = view;
  const secrets: PageBridgeSecrets = { startRequest: randomUUID(), handOver: randomUUID() };
  const senders = new WeakMap<PageDocument, PageSender>();

  const documents: Documents = followDocuments({
    view,
    script: scripts.privateWorld,
    options: {
      bridge: secrets,
      isAppPage: true,
      movesWindow: dependencies.movesWindow,
      shortcuts: dependencies.shortcuts,
    },
    onMessage(message, document) {
      if (message.type === 'request') {
        void respond(message.id, document, async () => {
          const handler = dependencies.handlerOf(message.channel);
          if (!handler) throw new Error(`No handler for "${message.channel}".`);
          return handler(senderOf(document), message.values);
        });
      } else if (message.type === 'file') {
        void respond(message.id, document, () => document.pathOf(message.id));
      } else dependencies.onMessage(message, document);
    },
    log,
  });
  const pageWorld = session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `((handOver, runBridgeScript) => {${scripts.pageWorld}})('${secrets.handOver}', function (host) {${options.script}\n})`,
  });

  /** Returns the same object for all requests of a document. */
  function senderOf(document: PageDocument): PageSender {
    const known = senders.get(document);
    if (known) return known;
    const sender: PageSender = Object.freeze({
      page,
      mainFrame: true,
      get address() {
        return page.address;
      },
      push({ channel }: PagePush<readonly unknown[]>, ...values: readonly unknown[]) {
        tell(document, { type: 'push', channel, values });
      },
      onGone: document.onGone,
      createFileUrl: (path: string) => dependencies.createTemporaryUrl(path, document),
    });
    senders.set(document, sender);
    return sender;
  }

  async function respond(
    id: number,
    document: PageDocument,
    find: () => Promise<unknown>,
  ): Promise<void> {
    try {
      tell(document, { type: 'response', id, value: await find() });
    } catch (error) {
      tell(document, { type: 'refusal', id, message: describeError(error) });
    }
  }

  function tell(document: PageDocument, message: ProcessMessage): void {
    const { large, parts } = serializePlainData(message);
    const requestId = 'id' in message ? message.id : undefined;
    if (large) {
      const address = dependencies.createTemporaryUrl(packParts(parts), document);
      document.run(`fetchContent('${address}', ${requestId})`);
    } else document.run(`receive(${JSON.stringify(joinParts(parts))}, ${requestId})`);
  }

  function initialData(): unknown {
    try {
      return options.initialData(page);
    } catch (error) {
      log(`[platform] a page starts without its data: ${describeError(error)}`);
      return null;
    }
  }

  return {
    installed: Promise.all([documents.installed, pageWorld]),
    document() {
      const document = documents.current();
      return document && senderOf(document);
    },
    handleStartRequest(dialog) {
      if (dialog.message !== secrets.startRequest || dialog.frameId !== frameId) return false;
      const startData: PageStartData = {
        address: page.address,
        arguments: options.arguments,
        initialData: initialData(),
      };
      session.tell('Page.handleJavaScriptDialog', {
        accept: true,
        promptText: encodePlainData(startData),
      });
      return true;
    },
  };
}
