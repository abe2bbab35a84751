import { describeError } from '../../common/errors.ts';
import {
  defaultWebHome,
  describeMissingSpace,
  importWebHome,
  previewWebHome,
  shouldOfferWebHomeImport,
  writeSkipDecision,
} from '../../harness/index.ts';
import type { CoreServices } from '../core-services.ts';
import type { WebImportAnswer } from '../page-api.ts';
import { ravkHomePath } from '../paths.ts';
import { pageWithState } from '../window/window-content.ts';
import { buildWebImportViewModel } from './web-import-page.ts';

/** Offers to import the data of the harness's web version into the app. */
export interface WebImport {
  /**
   * Asks before the first use of the app's own home, and only once. Resolves when there is nothing
   * to ask, or when the signal is aborted. Returns true if the user was asked, so that the window
   * needs a new page.
   */
  maybeImportWebHome(signal?: AbortSignal): Promise<boolean>;
  resolveWebImportAction(answer: WebImportAnswer): void;
  /** Called for each step of the import, for the page that is shown. */
  onProgress(listener: (line: string) => void): void;
  /** Called with the paths that an import could not read. */
  onSkipped(listener: (paths: readonly string[]) => void): void;
  /** Call when the app quits. This is not a decision, so the next start asks again. */
  stop(): Promise<unknown>;
}

interface Question {
  /** Call with the user's answer, or with undefined to cancel. Only the first call counts. */
  readonly resolve: (answer: WebImportAnswer | undefined) => void;
}

export function createWebImport(core: CoreServices, webHome = defaultWebHome()): WebImport {
  const { environment, locale, windowContent, log } = core;
  const { productName } = environment.identity;
  const ravkHome = ravkHomePath(core);
  const progressListeners: ((line: string) => void)[] = [];
  const skippedListeners: ((paths: readonly string[]) => void)[] = [];
  const stopped = new AbortController();
  let question: Question | undefined;
  let running: Promise<boolean> | undefined;

  async function offer(signal: AbortSignal): Promise<boolean> {
    if (!(await shouldOfferWebHomeImport(ravkHome, webHome))) return false;
    try {
      let notice: string | undefined;
      while (!signal.aborted) {
        const answer = await askUser(notice, signal);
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
      windowContent.clear('import question');
    }
  }

  async function askUser(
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
      windowContent.put('import question', pageWithState(core, 'web-import', model));
      return await promise;
    } finally {
      question = undefined;
      signal.removeEventListener('abort', abandon);
    }
  }

  /** Runs the import. Returns the reason if it failed. */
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
        return describeMissingSpace(result, locale());
      }
      log('[desktop] imported web Harness home');
      const { leftOut } = result;
      if (leftOut.length > 0) for (const listener of skippedListeners) listener(leftOut);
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
    onSkipped: (listener) => void skippedListeners.push(listener),
    async stop() {
      stopped.abort();
      await running;
    },
  });
}
