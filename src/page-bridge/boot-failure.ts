import { SIDEBAR_SELECTOR, START_SCREEN_SELECTOR } from '../common/harness-selectors.ts';
import type { PageChannel } from '../common/page-channel.ts';
import { isRecord, isText } from '../common/records.ts';
import { desktopRequests } from '../shell/page-api.ts';

/** Failures often come in groups. They are reported together after this time without a new one. */
const BOOT_FAILURE_SETTLE_MS = 400;
/** Text that the agent's page shows if it cannot start, in every language. */
const BOOT_FAILURE_TITLE = 'Failed to load plugins';

const PLUGIN_LOAD_ERRORS = [
  /client-modules:\s*bundle\s*script(?:\s*\n)?.*failed\s*to\s*load/i,
  /failed\s*to\s*import\s*loader\s*entry/i,
  /client-modules:.*missed\s*the\s*module\s*table/i,
];
/** Only the start of an error is searched, because a page can create texts of any length. */
const MAX_SEARCHED_LENGTH = 10_000;

export interface BootFailureReport {
  /**
   * Watches the page's text for a failure until its interface has started. Call when the document
   * is ready.
   */
  watchDocument(): void;
}

/**
 * Reports to the app, once, that the agent's page cannot start. Listens for the page's errors from
 * now on.
 */
export function reportBootFailure(channel: PageChannel): BootFailureReport {
  const pending = new Set<string>();
  let reported = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function queueBootFailure(message: string): void {
    if (reported) return;
    add(message);
    add(readBootFailure());
    if (pending.size === 0) return;
    clearTimeout(timer);
    timer = setTimeout(report, BOOT_FAILURE_SETTLE_MS);
  }

  function add(message: string | undefined): void {
    const text = message?.trim();
    if (text) pending.add(text);
  }

  function report(): void {
    reported = true;
    add(readBootFailure());
    const text = [...pending].join('\n');
    channel.request(desktopRequests.reportBootFailure, text).catch(() => {});
  }

  function examine(error: unknown): void {
    if (isPluginLoadError(error)) {
      queueBootFailure(error instanceof Error ? error.message : textOf(error));
    }
  }

  addEventListener('error', ({ error, message }) => examine(error ?? message));
  addEventListener('unhandledrejection', ({ reason }) => examine(reason));

  return Object.freeze<BootFailureReport>({
    watchDocument() {
      let scheduled = false;
      const scan = () => {
        scheduled = false;
        if (document.querySelector(SIDEBAR_SELECTOR)) observer.disconnect();
        else queueBootFailureOfDocument();
      };
      const queueBootFailureOfDocument = () => {
        const text = readBootFailure();
        if (text) queueBootFailure(text);
      };
      const observer = new MutationObserver(() => {
        if (!scheduled) requestAnimationFrame(scan);
        scheduled = true;
      });
      queueBootFailureOfDocument();
      observer.observe(document, { childList: true, subtree: true });
    },
  });
}

export function isPluginLoadError(error: unknown): boolean {
  const text = textOf(error).slice(0, MAX_SEARCHED_LENGTH);
  return PLUGIN_LOAD_ERRORS.some((pattern) => pattern.test(text));
}

function textOf(error: unknown): string {
  if (isText(error)) return error;
  if (error instanceof Error) return `${error.message}\n${error.stack ?? ''}`;
  if (!isRecord(error)) return '';
  const { message, reason } = error;
  return [message, reason, isRecord(reason) && reason.message].find(isText) ?? '';
}

/** Returns the page's failure text without empty lines. */
function readBootFailure(): string | undefined {
  const element = document.querySelector<HTMLElement>(START_SCREEN_SELECTOR);
  // biome-ignore lint/performance/useDomNodeTextContent: innerText has the lines that the user sees.
  const text = element?.innerText || element?.textContent;
  if (!text?.includes(BOOT_FAILURE_TITLE)) return undefined;
  const lines = text.split('\n').map((line) => line.trim());
  return lines.filter(Boolean).join('\n');
}
