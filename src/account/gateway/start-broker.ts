import { type Environment, withoutTrailingSlashes } from '../../common/environment.ts';
import { describeError } from '../../common/errors.ts';
import { isWebAddress } from '../../common/page-address.ts';
import type { SessionManager } from '../session.ts';
import { createGatewayBroker, type GatewayBroker, type GatewayBrokerOptions } from './broker.ts';

export interface StartGatewayBrokerOptions
  extends Pick<GatewayBrokerOptions, 'locale' | 'log' | 'onBilledRequestEnd'> {
  readonly session: Pick<SessionManager, 'getAccessToken' | 'refreshAccessToken' | 'subscribe'>;
  readonly environment: Pick<Environment, 'gatewayUrl' | 'identity'>;
  /** Value of the environment variable `ZAVRO_GATEWAY_URL`. */
  readonly chosenGatewayUrl: string | undefined;
}

const DEFAULT_GATEWAY_BASE_URL = 'http://127.0.0.1:3100';

/** Starts a broker and gets its first models. Returns undefined if it cannot start. */
export async function startGatewayBroker(
  options: StartGatewayBrokerOptions,
): Promise<GatewayBroker | undefined> {
  const { session, environment, chosenGatewayUrl, locale, log, onBilledRequestEnd } = options;
  try {
    const broker = createGatewayBroker({
      gatewayBaseUrl: gatewayBaseUrl(chosenGatewayUrl, environment.gatewayUrl),
      preferredPort: environment.identity.ports.broker,
      getAccessToken: session.getAccessToken,
      refreshAccessToken: session.refreshAccessToken,
      locale,
      log,
      onBilledRequestEnd,
    });
    await broker.start();
    const models = await broker.refreshModelCatalog();
    if (models.length === 0) {
      log(
        '[broker] no models for this session yet; the Gateway route is unavailable until there are',
      );
    }
    return broker;
  } catch (error) {
    const reason = describeError(error);
    log(`[broker] could not start; the Gateway route will be unavailable this launch: ${reason}`);
    return undefined;
  }
}

/** Throws if the address is invalid, because the user's tokens are sent there. */
export function gatewayBaseUrl(chosen: string | undefined, deployed: string | null): string {
  if (chosen !== undefined && !(URL.canParse(chosen) && isWebAddress(chosen))) {
    throw new Error(`ZAVRO_GATEWAY_URL is "${chosen}", which is no http or https address.`);
  }
  return withoutTrailingSlashes(chosen ?? deployed ?? DEFAULT_GATEWAY_BASE_URL);
}
