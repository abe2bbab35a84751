import { discardBody } from '../../common/discard-body.ts';
import { isFiniteNumber, isRecord, isText, parseJson } from '../../common/records.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import { createHarnessApi, type HarnessAccess } from '../../harness/index.ts';
import type { captureInCssPixels } from '../../page-automation/index.ts';
import { ChromeToolError } from '../tool-error.ts';

export type ChromeCapture = Awaited<ReturnType<typeof captureInCssPixels>>;

/** The agent's question about a picture. */
export interface ChromeLookQuestion {
  readonly question?: string;
  readonly element?: string;
  readonly ref?: string;
}

export interface ChromeLookResult {
  readonly url: string;
  readonly title: string;
  readonly model: string;
  readonly description: string;
  readonly notice?: string;
  /** Null if the cost is unknown. */
  readonly credits: number | null;
  readonly width: number;
  readonly height: number;
}

/** Lets a vision model describe pictures. Each picture costs the user credits. */
export interface ChromeLook {
  /** Rejects if no vision model is available. Call before taking the picture. */
  choose(signal: AbortSignal): Promise<void>;
  describe(
    capture: ChromeCapture,
    request: ChromeLookQuestion,
    signal: AbortSignal,
  ): Promise<ChromeLookResult>;
}

const CHROME_LOOK_PATH = '/api/browser-use.look';
const TIMEOUT_MS = 120_000;

export function createChromeLook(harness: HarnessAccess): ChromeLook {
  const ask = createHarnessApi({ ...harness, timeoutMs: TIMEOUT_MS });

  async function post(value: object, signal: AbortSignal): Promise<Record<string, unknown>> {
    const limit = { milliseconds: TIMEOUT_MS, exceeded: unreachable, signal };
    return withTimeout(limit, async () => {
      const response = await ask(CHROME_LOOK_PATH, value).catch(() => {
        throw unreachable();
      });
      return answerOf(response);
    });
  }

  return Object.freeze<ChromeLook>({
    async choose(signal) {
      await post({ op: 'choose' }, signal);
    },
    async describe(capture, request, signal) {
      const { look } = await post({ op: 'describe', capture, request }, signal);
      if (!isRecord(look)) throw unavailable('the vision model gave no description.');
      return lookOf(look);
    },
  });
}

async function answerOf(response: Response): Promise<Record<string, unknown>> {
  const { status } = response;
  if (status === 404) {
    discardBody(response);
    throw unavailable(
      'looking at pages needs the 浏览器操作 plugin, which is off. Tell the user to switch it on in the plugin manager, or read the page with read_page.',
    );
  }
  const body = parseJson(await response.text().catch(() => ''));
  if (!body) {
    throw unavailable(
      `the vision model answer could not be read (HTTP ${status}); try once more, or read the page with read_page.`,
    );
  }
  const { value } = body;
  if (!isRecord(value)) throw unavailable('the vision model answer could not be read.');
  if (value.ok === true) return value;
  const { code, message } = value;
  throw new ChromeToolError(
    isText(code) && /^[\w-]{1,64}$/.test(code) ? code : 'unavailable',
    isText(message) ? message : 'looking at the page failed.',
  );
}

function lookOf(look: Readonly<Record<string, unknown>>): ChromeLookResult {
  const text = (value: unknown) => (isText(value) ? value : '');
  const size = (value: unknown) => (isFiniteNumber(value) ? value : 0);
  return {
    url: text(look.url),
    title: text(look.title),
    model: text(look.model),
    description: text(look.description),
    ...(isText(look.notice) && { notice: look.notice }),
    credits: isFiniteNumber(look.credits) ? look.credits : null,
    width: size(look.width),
    height: size(look.height),
  };
}

function unavailable(message: string): ChromeToolError {
  return new ChromeToolError('unavailable', message);
}

function unreachable(): ChromeToolError {
  return unavailable(
    'Orvane AI could not reach its vision model path right now; try again shortly, or read the page with read_page.',
  );
}
