import { describeError } from '../../common/errors.ts';
import {
  defaultWebHome,
  describeMissingRoom,
  importWebHome,
  previewWebHome,
  shouldOfferWebHomeImport,
  writeSkipDecision,
} from '../../harness/index.ts';
import type { WebImportAnswer } from '../channels.ts';
import type { Ground } from '../ground.ts';
import { ravkHomePath } from '../paths.ts';
import { modelPage } from '../window/stage.ts';
import { buildWebImportViewModel } from './web-import-page.ts';

/** Offers a person who has used the harness's web version to go on with their data in the app. */
export interface WebImport {
  /**
   * Asks once, before the first use of the app's own home. Settles when nothing is left to ask, or
   * when the signal fires; answers whether the person was asked, and the window needs a new page.
   */
  maybeImportWebHome(signal?: AbortSignal): Promise<boolean>;
  resolveWebImportAction(answer: WebImportAnswer): void;
  /** Told what the import does now, for the page that is shown. */
  onProgress(listener: (line: string) => void): void;
  /** Told what an import could not read and went on without. */
  onLeftOut(listener: (paths: readonly string[]) => void): void;
  /** For the end of the app, which alone is no answer: the next start asks again. */
  stop(): Promise<unknown>;
}

interface Question {
  /** Nothing when nobody waits for it any more. The first answer counts. */
  readonly resolve: (answer: WebImportAnswer | undefined) => void;
}

export function createWebImport(ground: Ground, webHome = defaultWebHome()): WebImport {
  const { environment, locale, stage, log } = ground;
  const { productName } = environment.identity;
  const ravkHome = ravkHomePath(ground);
  const progressListeners: ((line: string) => void)[] = [];
  const leftOutListeners: ((paths: readonly string[]) => void)[] = [];
  const stopped = new AbortController();
  let question: Question | undefined;
  let running: Promise<boolean> | undefined;

  async function offer(signal: AbortSignal): Promise<boolean> {
    if (!(await shouldOfferWebHomeImport(ravkHome, webHome))) return false;
    try {
      let notice: string | undefined;
      while (!signal.aborted) {
        const answer = await ask(notice, signal);
        if (answer === 'skip') {
          await writeSkipDecision(ravkHome, webHome);
          log('[desktop] skipped importing web Harness home');
          return true;
        }
        if (answer === 'import') {
          notice = await runImport(signal);
          if (notice === undefined) return true;
        }
      }
      return true;
    } finally {
      stage.clear('import question');
    }
  }

  async function ask(
    notice: string | undefined,
    signal: AbortSignal,
  ): Promise<WebImportAnswer | undefined> {
    const preview = await previewWebHome(webHome);
    const model = buildWebImportViewModel({ productName, locale: locale(), preview, notice });
    const { promise, resolve } = Promise.withResolvers<WebImportAnswer | undefined>();
    const abandon = () => resolve(undefined);
    signal.addEventListener('abort', abandon);
    if (signal.aborted) abandon();
    question = { resolve };
    try {
      stage.put('import question', modelPage(ground, 'web-import', model));
      return await promise;
    } finally {
      question = undefined;
      signal.removeEventListener('abort', abandon);
    }
  }

  /** Answers why it failed. */
  async function runImport(signal: AbortSignal): Promise<string | undefined> {
    try {
      const result = await importWebHome({
        source: webHome,
        dest: ravkHome,
        signal,
        onProgress(line) {
          log(`[desktop] web import: ${line}`);
          for (const listener of progressListeners) listener(line);
        },
      });
      if (result.outcome === 'no-room') {
        const { requiredBytes, availableBytes } = result;
        log(
          `[desktop] web import needs ${requiredBytes} byte(s) free, ${availableBytes} available`,
        );
        return describeMissingRoom(result, locale());
      }
      log('[desktop] imported web Harness home');
      const { leftOut } = result;
      if (leftOut.length > 0) for (const listener of leftOutListeners) listener(leftOut);
      return undefined;
    } catch (error) {
      const reason = describeError(error);
      log(`[desktop] web import failed: ${reason}`);
      return reason;
    }
  }

  return Object.freeze<WebImport>({
    maybeImportWebHome(signal) {
      running = offer(AbortSignal.any([stopped.signal, ...(signal ? [signal] : [])]));
      return running;
    },
    resolveWebImportAction: (answer) => question?.resolve(answer),
    onProgress: (listener) => void progressListeners.push(listener),
    onLeftOut: (listener) => void leftOutListeners.push(listener),
    async stop() {
      stopped.abort();
      await running;
    },
  });
}
