import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal } from '../../common/signal.ts';
import type { HiddenPage } from '../platform.ts';
import { evaluateInPage } from './evaluate.ts';
import { decodePlainData, encodePlainData } from './plain-data.ts';
import type { WindowlessPage } from './windowless-page.ts';

/** Talks with a script of the app's own, in a page that holds nothing else. */
export function createHiddenPage({
  opening,
  script,
  log,
}: {
  readonly opening: Promise<WindowlessPage>;
  readonly script: string;
  readonly log: Log;
}): HiddenPage {
  const onListenerError = (error: unknown) =>
    log(`[platform] a hidden page's listener failed: ${describeError(error)}`);
  const messages = createSignal<[unknown]>(onListenerError);
  const ended = createSignal<[]>(onListenerError);
  let over = false;

  const standing = opening.then(async ({ session }) => {
    void session.ended.then(end);
    session.on('Runtime.bindingCalled', ({ payload }) => {
      if (!over) messages.emit(decodePlainData(payload));
    });
    await session.send('Runtime.addBinding', { name: 'tellProcess' });
    await evaluateInPage(session, script);
    return session;
  });
  standing.catch((error) => {
    if (!over) log(`[platform] a hidden page did not open: ${describeError(error)}`);
    end();
    close();
  });

  function end(): void {
    if (over) return;
    over = true;
    ended.emit();
  }

  function close(): void {
    over = true;
    opening.then(
      (page) => page.close(),
      () => {},
    );
  }

  return Object.freeze<HiddenPage>({
    tell(message) {
      const expression = `receive(${JSON.stringify(encodePlainData(message))})`;
      standing.then(
        (session) => session.tell('Runtime.evaluate', { expression, silent: true }),
        () => {},
      );
    },
    onMessage: messages.subscribe,
    onEnded: ended.subscribe,
    close,
  });
}
