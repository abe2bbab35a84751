import { describeError } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { BROKER_TOKEN_REF, CREDENTIALS_FILENAME, removeStoredBrokerToken } from './broker-token.ts';
import { type PrunedDocument, pruneGatewayOnlyProviders } from './provider-files.ts';
import { GATEWAY_PROVIDER } from './provider-text.ts';

/**
 * Ensures that the harness reaches models only through the gateway, with the token of this launch.
 * Files that cannot be cleaned are logged, and tried again at the next launch.
 */
export async function restrictToGateway(
  ravkHome: string,
  profile: string,
  note: Log,
): Promise<void> {
  const lines = [await cleanCredentials(ravkHome)];
  lines.push(
    ...(await pruneGatewayOnlyProviders(ravkHome, profile)).map(describeGatewayOnlyResult),
  );
  for (const line of lines) if (line) note(`[desktop] ${line}`);
}

async function cleanCredentials(ravkHome: string): Promise<string | undefined> {
  try {
    switch (await removeStoredBrokerToken(ravkHome)) {
      case 'absent':
        return undefined;
      case 'removed':
        return `removed ${BROKER_TOKEN_REF} from ${CREDENTIALS_FILENAME}; the Broker supplies it at every launch`;
      case 'unparseable':
        return `${CREDENTIALS_FILENAME} is not valid YAML; left untouched while checking for ${BROKER_TOKEN_REF}`;
    }
  } catch (error) {
    return `could not remove ${BROKER_TOKEN_REF} from ${CREDENTIALS_FILENAME}: ${describeError(error)}`;
  }
}

function describeGatewayOnlyResult({ document, result }: PrunedDocument): string | undefined {
  switch (result.outcome) {
    case 'absent':
      return undefined;
    case 'unparseable':
      return `${document} is not valid YAML; left untouched while removing non-Gateway providers`;
    case 'failed':
      return `could not remove non-Gateway providers from ${document}: ${result.message}`;
    case 'pruned': {
      const { removedProviders: names, removedGatewayModels, backup } = result;
      const parts = [
        ...(names.length > 0 ? [`removed providers ${names.join(', ')}`] : []),
        ...(removedGatewayModels ? [`removed the stored ${GATEWAY_PROVIDER} model list`] : []),
      ];
      return `${document}: ${parts.join('; ')} (only the AI Gateway is offered; the Broker supplies its models); backup ${backup}`;
    }
  }
}
