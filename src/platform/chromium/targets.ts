import type { Protocol } from 'devtools-protocol';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { ProcessLoss } from '../platform.ts';
import { describePageLoss } from './process-loss.ts';
import type { ProtocolSession } from './protocol.ts';

type TargetInfo = Protocol.Target.TargetInfo;

/** What the browser has open: windows, pages, views. */
export interface Targets {
  get(targetId: string): TargetInfo | undefined;
  /** The first that passes the test, now or as soon as there is one. */
  find(test: (target: TargetInfo) => boolean, signal: AbortSignal): Promise<TargetInfo>;
  /** Its process has ended; its own session has heard of it by then, but not how. */
  onCrashed(targetId: string, listener: (loss: ProcessLoss) => void): Unsubscribe;
}

export function followTargets(browser: ProtocolSession): Targets {
  const known = new Map<string, TargetInfo>();
  const changed = createSignal<[TargetInfo]>(() => {});
  const learn = ({ targetInfo }: { readonly targetInfo: TargetInfo }) => {
    known.set(targetInfo.targetId, targetInfo);
    changed.emit(targetInfo);
  };
  browser.on('Target.targetCreated', learn);
  browser.on('Target.targetInfoChanged', learn);
  browser.on('Target.targetDestroyed', ({ targetId }) => void known.delete(targetId));
  // The empty filter leaves nothing out; without it, views are not told of.
  browser.tell('Target.setDiscoverTargets', { discover: true, filter: [{}] });

  return {
    get: (targetId) => known.get(targetId),
    onCrashed: (targetId, listener) =>
      browser.on('Target.targetCrashed', (event) => {
        if (event.targetId === targetId) listener(describePageLoss(event));
      }),
    find(test, signal) {
      const found = [...known.values()].find(test);
      if (found) return Promise.resolve(found);
      return new Promise((resolve, reject) => {
        const give = () => {
          unsubscribe();
          reject(signal.reason);
        };
        const unsubscribe = changed.subscribe((target) => {
          if (!test(target)) return;
          unsubscribe();
          signal.removeEventListener('abort', give);
          resolve(target);
        });
        if (signal.aborted) give();
        else signal.addEventListener('abort', give, { once: true });
      });
    },
  };
}
