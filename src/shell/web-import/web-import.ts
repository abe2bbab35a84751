import { describeError } from '../../common/errors.ts';
import {
  defaultWebHome,
  describeMissingSpace,
  importWebHome,
  previewWebHome,
  shouldOfferWebHomeImport,
  writeSkipDecision,
} from '../../harness/index.ts';
import type { WebImportAnswer } from '../channels.ts';
import type { CoreServices } from '../core-services.ts';
import { ravkHomePath } from '../paths.ts';
import { pageWithState } from '../window/window-content.ts';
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
  onSkipped(listener: (paths: readonly string[]) => void): void;
  /** For the end of the app, which alone is no answer: the next start asks again. */
  stop(): Promise<unknown>;
}

interface Question {
  /** Nothing when nobody waits for it any more. The first answer counts. */
  readonly resolve: (answer: WebImportAnswer | undefined) => void;
}

export function createWebImport(core: CoreServices, webHome = defaultWebHome()): WebImport {
  const { environment, locale, windowContent, log } = core;
  const { productName } = environment.identity;
  const ravkHome = ravkHomePath(core);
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
      windowContent.clear('import question');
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
      windowContent.put('import question', pageWithState(core, 'web-import', model));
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
        return describeMissingSpace(result, locale());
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
    onSkipped: (listener) => void leftOutListeners.push(listener),
    async stop() {
      stopped.abort();
      await running;
    },
  });
}
