import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isCount, isRecord, parseJson } from '../../common/records.ts';
import type { NetworkFetch } from '../../platform/platform.ts';
import type { CreditUsage } from '../page-api.ts';
import { sendBounded } from '../server-requests.ts';
import type { SessionManager } from '../session.ts';

/** Reads the user's credit usage of the current month, directly from the gateway. */
export interface CreditUsageReader {
  /** Returns the credit usage. If a read is already running, returns its result. Never rejects. */
  read(): Promise<CreditUsage>;
}

export interface CreditUsageOptions {
  readonly session: Pick<SessionManager, 'getAccessToken' | 'subscribe'>;
  /** Throws if the address that was configured for this run is invalid. */
  readonly gatewayBaseUrl: () => string;
  readonly request: NetworkFetch;
  readonly log: Log;
}

const DEFAULT_TIMEOUT_MS = 10_000;
const MICROCREDITS_PER_CREDIT = 1_000_000;
const CREDIT_USAGE_WARN_PERCENT = 80;

const BILLING_PERIOD = /^\d{4}-(0[1-9]|1[0-2])$/;
const DATE = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/;

export function createCreditUsageReader(options: CreditUsageOptions): CreditUsageReader {
  const { session, gatewayBaseUrl, request } = options;
  let current: Promise<CreditUsage> | undefined;

  session.subscribe(({ status }) => {
    // The next user must not get a response that was requested for this one.
    if (status === 'signed-out') current = undefined;
  });

  function unavailable(reason: string): CreditUsage {
    options.log(`[credit-usage] ${reason}`);
    return { status: 'unavailable' };
  }

  async function read(): Promise<CreditUsage> {
    let accessToken: string | null;
    try {
      accessToken = await session.getAccessToken();
    } catch (error) {
      return unavailable(`could not get an access token (${errorName(error)})`);
    }
    if (!accessToken) return { status: 'signed-out' };

    const url = `${gatewayBaseUrl()}/v1/me/usage`;
    const response = await sendBounded({
      request,
      url,
      method: 'GET',
      accessToken,
      timeoutMs: DEFAULT_TIMEOUT_MS,
    });
    if (response.kind !== 'answered') {
      return unavailable(`could not reach ${url} (${errorName(response.cause)})`);
    }
    const { status, body } = response;
    if (status < 200 || status > 299) return unavailable(`${url} answered ${status}`);
    const json = parseJson(body);
    if (!json) return unavailable(`${url} answered a body that is not JSON`);
    return parseCreditUsage(json.value) ?? unavailable(`${url} answered an unexpected shape`);
  }

  return Object.freeze<CreditUsageReader>({
    read() {
      if (current) return current;
      const latest = read()
        .catch((error) => unavailable(describeError(error)))
        .finally(() => {
          if (current === latest) current = undefined;
        });
      current = latest;
      return latest;
    },
  });
}

/** Converts the gateway's response for pages. Returns undefined if it is invalid. */
export function parseCreditUsage(body: unknown): CreditUsage | undefined {
  if (!isRecord(body)) return undefined;
  const {
    billing_period: billingPeriod,
    next_billing_period_starts_on: resetsOn,
    settled_microcredits: settled,
    user_quota_microcredits: quota,
    organization_exhausted: organizationExhausted = false,
  } = body;
  if (
    !isTextLike(BILLING_PERIOD, billingPeriod) ||
    !isTextLike(DATE, resetsOn) ||
    !isCount(settled) ||
    !(quota === null || isCount(quota)) ||
    typeof organizationExhausted !== 'boolean'
  ) {
    return undefined;
  }
  const percent = quota === null ? null : percentOf(settled, quota);
  return {
    status: 'ok',
    billingPeriod,
    resetsOn,
    usedCredits: settled / MICROCREDITS_PER_CREDIT,
    quotaCredits: quota === null ? null : quota / MICROCREDITS_PER_CREDIT,
    percent,
    level: organizationExhausted ? 'over' : levelOf(percent ?? 0),
    quotaIsZero: quota === 0,
    organizationExhausted,
  };
}

/**
 * Rounds down with `BigInt`, because floating-point numbers would round 79.999… up to 80 and warn
 * too early.
 */
function percentOf(settled: number, quota: number): number {
  return quota === 0 ? 100 : Number((BigInt(settled) * 100n) / BigInt(quota));
}

function levelOf(percent: number): 'ok' | 'warn' | 'over' {
  if (percent >= 100) return 'over';
  return percent >= CREDIT_USAGE_WARN_PERCENT ? 'warn' : 'ok';
}

function isTextLike(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

function errorName(error: unknown): string {
  return error instanceof Error ? error.name : 'unknown';
}
