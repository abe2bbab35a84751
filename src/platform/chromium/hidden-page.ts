import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal } from '../../common/signal.ts';
import type { HiddenPage } from '../platform.ts';
import { evaluateInPage } from './evaluate.ts';
import { decodePlainData, encodePlainData } from './plain-data.ts';
import type { WindowlessPage } from './windowless-page.ts';

/** Runs one of the app's scripts in a page without a window, and exchanges messages with it. */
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
  let isClosed = false;

  const started = opening.then(async ({ session }) => {
    void session.ended.then(end);
    session.on('Runtime.bindingCalled', ({ payload }) => {
      if (!isClosed) messages.emit(decodePlainData(payload));
    });
    await session.send('Runtime.addBinding', { name: 'tellProcess' });
    await evaluateInPage(session, script);
    return session;
  });
  started.catch((error) => {
    if (!isClosed) log(`[platform] a hidden page did not open: ${describeError(error)}`);
    end();
    close();
  });

  function end(): void {
    if (isClosed) return;
    isClosed = true;
    ended.emit();
  }

  function close(): void {
    isClosed = true;
    opening.then(
      (page) => page.close(),
      () => {},
    );
  }

  return Object.freeze<HiddenPage>({
    tell(message) {
      const expression = `receive(${JSON.stringify(encodePlainData(message))})`;
      started.then(
        (session) => session.tell('Runtime.evaluate', { expression, silent: true }),
        () => {},
      );
    },
    onMessage: messages.subscribe,
    onEnded: ended.subscribe,
    close,
  });
}
