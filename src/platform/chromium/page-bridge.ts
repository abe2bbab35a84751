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
  /** The window is moved by the top of this page. */
  readonly movesWindow: boolean;
  readonly shortcuts: Shortcuts | undefined;
  readonly handlerOf: (channel: string) => PageRequestHandler | undefined;
  /** Without the document where one of its frames speaks. */
  readonly onMessage: (
    message: Exclude<PageMessage, { readonly type: 'request' }>,
    document?: PageDocument,
  ) => void;
  readonly createTemporaryUrl: TemporaryUrls['create'];
  readonly log: Log;
}

export interface PageBridge {
  /** Settles when the next page will have the bridge. */
  readonly installed: Promise<unknown>;
  /** The document that the view shows; nothing while it shows none. */
  document(): PageSender | undefined;
  /** Answers the one question for which a page waits; false when the dialog is another. */
  begin(dialog: { readonly frameId: string; readonly message: string }): boolean;
}

/** Connects every page that the view will show with the process, before the page's own scripts. */
export function installPageBridge(parts: PageBridgeDependencies): PageBridge {
  const { view, page, options, scripts, log } = parts;
  const { session, frameId } = view;
  const words: PageBridgeSecrets = { beginning: randomUUID(), handOver: randomUUID() };
  const senders = new WeakMap<PageDocument, PageSender>();

  const documents: Documents = followDocuments({
    view,
    script: scripts.privateWorld,
    options: {
      bridge: words,
      isAppPage: true,
      movesWindow: parts.movesWindow,
      shortcuts: parts.shortcuts,
    },
    onMessage(message, document) {
      if (message.type === 'request') {
        void answer(message.id, document, async () => {
          const handler = parts.handlerOf(message.channel);
          if (!handler) throw new Error(`Nobody answers "${message.channel}".`);
          return handler(senderOf(document), message.values);
        });
      } else if (message.type === 'file') {
        void answer(message.id, document, () => document.pathOf(message.id));
      } else parts.onMessage(message, document);
    },
    log,
  });
  const pageWorld = session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `((handOver, runBridgeScript) => {${scripts.pageWorld}})('${words.handOver}', function (host) {${options.script}\n})`,
  });

  /** The same object for all requests of a document. */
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
      createFileUrl: (path: string) => parts.createTemporaryUrl(path, document),
    });
    senders.set(document, sender);
    return sender;
  }

  async function answer(
    id: number,
    document: PageDocument,
    find: () => Promise<unknown>,
  ): Promise<void> {
    try {
      tell(document, { type: 'answer', id, value: await find() });
    } catch (error) {
      tell(document, { type: 'refusal', id, message: describeError(error) });
    }
  }

  function tell(document: PageDocument, message: ProcessMessage): void {
    const { large, parts: written } = serializePlainData(message);
    const answered = 'id' in message ? message.id : undefined;
    if (large) {
      const address = parts.createTemporaryUrl(packParts(written), document);
      document.run(`fetchContent('${address}', ${answered})`);
    } else document.run(`receive(${JSON.stringify(joinParts(written))}, ${answered})`);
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
    installed: Promise.all([documents.installed, pageWorld]),
    document() {
      const document = documents.current();
      return document && senderOf(document);
    },
    begin(dialog) {
      if (dialog.message !== words.beginning || dialog.frameId !== frameId) return false;
      const answer: PageStartData = {
        address: page.address,
        arguments: options.arguments,
        initialData: initialData(),
      };
      session.tell('Page.handleJavaScriptDialog', {
        accept: true,
        promptText: encodePlainData(answer),
      });
      return true;
    },
  };
}
