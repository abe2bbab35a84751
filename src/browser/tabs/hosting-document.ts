import type { RequestSender } from '../../common/page-channel.ts';
import { withTimeout } from '../../common/with-timeout.ts';

/** The document that shows the agent's tabs. It changes when the agent's page reloads. */
export interface HostingDocument {
  /** Call when a document can show tabs. */
  attach(document: RequestSender): void;
  /** Returns the current document, or waits for the next one. */
  wait(signal: AbortSignal): Promise<RequestSender>;
}

export function createHostingDocument(options: {
  readonly timeoutMs: number;
  readonly onTimeout: () => Error;
  readonly onGone: (document: RequestSender) => void;
}): HostingDocument {
  const watched = new WeakSet<RequestSender>();
  let current: RequestSender | undefined;
  let next = Promise.withResolvers<RequestSender>();

  return Object.freeze<HostingDocument>({
    attach(document) {
      current = document;
      next.resolve(document);
      next = Promise.withResolvers();
      if (watched.has(document)) return;
      watched.add(document);
      document.onGone(() => {
        if (current === document) current = undefined;
        options.onGone(document);
      });
    },
    async wait(signal) {
      const limit = { milliseconds: options.timeoutMs, exceeded: options.onTimeout, signal };
      return current ?? withTimeout(limit, () => next.promise);
    },
  });
}
