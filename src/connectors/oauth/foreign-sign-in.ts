import { describeError } from '../../common/errors.ts';
import { fillIn, type Language, textsIn } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type { MessageOptions } from '../../platform/index.ts';
import type { AuthorizationServerMetadata } from './discovery.ts';
import { foreignSignInTexts } from './texts.ts';

/**
 * Returns the host where the user signs in, if it may belong to somebody else than the connector.
 * Only names below the connector's own host surely have the same owner: a parent domain can belong to
 * the provider that hosts the connector, and a sibling to another customer of that provider.
 */
export function foreignSignInHost(
  connectorUrl: string,
  {
    authorizationEndpoint,
    tokenEndpoint,
  }: Pick<AuthorizationServerMetadata, 'authorizationEndpoint' | 'tokenEndpoint'>,
): string | undefined {
  const { host: own } = new URL(connectorUrl);
  // The connector's own page could redirect to the one of the service that issues the tokens.
  return [authorizationEndpoint, tokenEndpoint]
    .map((endpoint) => new URL(endpoint).host)
    .find((host) => host !== own && !host.endsWith(`.${own}`));
}

const CONTINUE = 1;

/**
 * Asks the user whether a connector may get access to their account at another host. A hostile
 * connector can name the real sign-in page of an honest service, and only the user knows whether the
 * two belong together.
 */
export async function confirmForeignSignIn(
  hosts: { readonly connector: string; readonly signIn: string },
  options: {
    readonly showMessage: (message: MessageOptions) => Promise<number>;
    readonly locale: () => Language;
    readonly log: Log;
  },
): Promise<boolean> {
  const texts = textsIn(foreignSignInTexts, options.locale());
  try {
    const answer = await options.showMessage({
      title: texts.title,
      message: fillIn(texts.message, hosts),
      detail: texts.detail,
      buttons: [texts.cancel, texts.continue],
      defaultIndex: 0,
      cancelIndex: 0,
    });
    return answer === CONTINUE;
  } catch (error) {
    options.log(`connect: the user could not be asked (${describeError(error)})`);
    return false;
  }
}
