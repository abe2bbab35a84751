import type { Protocol } from 'devtools-protocol';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { ProcessLoss } from '../platform.ts';
import type { ProtocolSession } from './protocol.ts';
import type { BrowserSystem } from './start/browser-systems.ts';
import { describePageLoss } from './start/process-loss.ts';

type TargetInfo = Protocol.Target.TargetInfo;

/** The windows, pages and views that the browser has open. */
export interface Targets {
  get(targetId: string): TargetInfo | undefined;
  /**
   * Resolves with the first target that passes the test, as soon as there is one. Rejects on abort.
   */
  find(test: (target: TargetInfo) => boolean, signal: AbortSignal): Promise<TargetInfo>;
  /**
   * Calls the listener when the target's process has ended. The target's own session does not
   * update the reason.
   */
  onCrashed(targetId: string, listener: (loss: ProcessLoss) => void): Unsubscribe;
}

export function followTargets(browser: ProtocolSession, system: BrowserSystem): Targets {
  const known = new Map<string, TargetInfo>();
  const changed = createSignal<[TargetInfo]>(() => {});
  const update = ({ targetInfo }: { readonly targetInfo: TargetInfo }) => {
    known.set(targetInfo.targetId, targetInfo);
    changed.emit(targetInfo);
  };
  browser.on('Target.targetCreated', update);
  browser.on('Target.targetInfoChanged', update);
  browser.on('Target.targetDestroyed', ({ targetId }) => void known.delete(targetId));
  // The empty filter includes views, which the default filter leaves out.
  browser.tell('Target.setDiscoverTargets', { discover: true, filter: [{}] });

  return {
    get: (targetId) => known.get(targetId),
    onCrashed: (targetId, listener) =>
      browser.on('Target.targetCrashed', (event) => {
        if (event.targetId === targetId) listener(describePageLoss(event, system));
      }),
    find(test, signal) {
      const found = [...known.values()].find(test);
      if (found) return Promise.resolve(found);
      return new Promise((resolve, reject) => {
        const abort = () => {
          unsubscribe();
          reject(signal.reason);
        };
        const unsubscribe = changed.subscribe((target) => {
          if (!test(target)) return;
          unsubscribe();
          signal.removeEventListener('abort', abort);
          resolve(target);
        });
        if (signal.aborted) abort();
        else signal.addEventListener('abort', abort, { once: true });
      });
    },
  };
}
