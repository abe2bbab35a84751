import { describeError } from '../common/errors.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import {
  defaultWebHome,
  describeMissingRoom,
  importWebHome,
  previewWebHome,
  shouldOfferWebHomeImport,
  writeSkipDecision,
} from '../harness/index.ts';
import type { WebImportAnswer, WebImportViewModel } from './channels.ts';
import { buildWebImportViewModel } from './web-import-page.ts';

/** Offers a person who has used the harness's web version to go on with their data in the app. */
export interface WebImport {
  /** The question stands in the window. */
  readonly waiting: boolean;
  /**
   * Asks once, before the first use of the app's own home. Settles when nothing is left to ask, or
   * when the signal fires; answers whether the person was asked, and the window needs a new page.
   */
  maybeImportWebHome(signal?: AbortSignal): Promise<boolean>;
  /** Draws the question once more, into a window that lost it. */
  redraw(): Promise<void>;
  resolveWebImportAction(answer: WebImportAnswer): void;
  /** For the end of the app, which leaves an open question answered with "skip". */
  stop(): Promise<unknown>;
}

export interface WebImportOptions {
  readonly ravkHome: string;
  readonly webHome?: string;
  readonly productName: string;
  readonly locale: () => Language;
  readonly draw: (model: WebImportViewModel) => Promise<void>;
  /** Takes what the import does now, for the page that is shown. */
  readonly showProgress: (line: string) => void;
  readonly log: Log;
}

interface Question {
  readonly model: WebImportViewModel;
  /** Nothing when nobody waits for it any more. The first answer counts. */
  readonly resolve: (answer: WebImportAnswer | undefined) => void;
}

export function createWebImport(options: WebImportOptions): WebImport {
  const { ravkHome, webHome = defaultWebHome(), productName, locale, draw, log } = options;
  const stopped = new AbortController();
  let question: Question | undefined;
  let running: Promise<boolean> | undefined;

  async function offer(signal: AbortSignal): Promise<boolean> {
    if (!(await shouldOfferWebHomeImport(ravkHome, webHome))) return false;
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
    question = { model, resolve };
    try {
      await draw(model);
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
          options.showProgress(line);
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
      return undefined;
    } catch (error) {
      const reason = describeError(error);
      log(`[desktop] web import failed: ${reason}`);
      return reason;
    }
  }

  return Object.freeze<WebImport>({
    get waiting() {
      return question !== undefined;
    },
    maybeImportWebHome(signal) {
      running = offer(AbortSignal.any([stopped.signal, ...(signal ? [signal] : [])]));
      return running;
    },
    async redraw() {
      if (question) await draw(question.model);
    },
    resolveWebImportAction: (answer) => question?.resolve(answer),
    async stop() {
      question?.resolve('skip');
      stopped.abort();
      await running;
    },
  });
}
