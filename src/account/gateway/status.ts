import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { GatewayRetryResult, GatewayStatus } from '../page-api.ts';
import type { CatalogOutcome } from './model-catalog.ts';
import type { ModelGateway } from './model-gateway.ts';

/** Tells the agent's page whether there are models, and tries again at the user's request. */
export interface GatewayStatusService {
  read(): GatewayStatus;
  /**
   * Gets the models again, and restarts the harness if it needs them. If a retry is already
   * running, returns its result. Never rejects.
   */
  retry(): Promise<GatewayRetryResult>;
}

export interface GatewayStatusOptions {
  readonly gateway: Pick<ModelGateway, 'catalogOutcome' | 'refreshCatalog' | 'harnessNeedsRespawn'>;
  readonly restartHarness: () => Promise<void>;
  readonly log: Log;
}

export function createGatewayStatusService(options: GatewayStatusOptions): GatewayStatusService {
  const { gateway, restartHarness } = options;
  const log = (line: string) => options.log(`[gateway-status] ${line}`);
  let retrying: Promise<GatewayRetryResult> | undefined;
  let restarting = false;

  const read = () => gatewayStatusFromCatalog(gateway.catalogOutcome());

  async function retry(): Promise<GatewayRetryResult> {
    try {
      await gateway.refreshCatalog();
    } catch (error) {
      log(`retry could not refresh the model catalog: ${describeError(error)}`);
    }
    const status = read();
    const { state } = status;
    log(`retry: ${state === 'unavailable' ? `${state} (${status.reason})` : state}`);
    if (state !== 'available' || !gateway.harnessNeedsRespawn()) {
      return { status, restarting: false };
    }
    if (!restarting) {
      restarting = true;
      log('retry found models the running Harness does not have; restarting Harness');
      // The restart closes the page that sent the request, so respond first.
      setTimeout(() => void restart(), 0);
    }
    return { status, restarting: true };
  }

  async function restart(): Promise<void> {
    try {
      await restartHarness();
    } catch (error) {
      log(`restart after retry failed: ${describeError(error)}`);
    } finally {
      restarting = false;
    }
  }

  return Object.freeze<GatewayStatusService>({
    read,
    retry() {
      retrying ??= retry().finally(() => {
        retrying = undefined;
      });
      return retrying;
    },
  });
}

/** Converts the outcome for pages. It is undefined if no broker is running. */
function gatewayStatusFromCatalog(outcome: CatalogOutcome | undefined): GatewayStatus {
  switch (outcome?.kind) {
    case 'ok':
      return { state: 'available' };
    case 'signed-out':
      return { state: 'signed-out' };
    case 'empty':
      return { state: 'unavailable', reason: 'no-models' };
    case 'not-member':
    case 'refused':
    case 'unreachable':
      return { state: 'unavailable', reason: outcome.kind };
    case 'not-pulled':
    case undefined:
      return { state: 'unavailable', reason: 'broker-down' };
  }
}
