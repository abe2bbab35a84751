import type { PageChannel, PagePush, PageRequest } from '../common/page-channel.ts';
import type { PageBridgeHost } from '../platform/platform.ts';

/** Creates a channel for page requests and pushes, which has the types of their declarations. */
export function createPageChannel(
  host: Pick<PageBridgeHost, 'request' | 'subscribe' | 'pathOf'>,
): PageChannel {
  return Object.freeze({
    request: <Arguments extends readonly unknown[], Answer>(
      { channel }: PageRequest<Arguments, Answer>,
      ...values: Arguments
    ) => host.request(channel, values) as Promise<Answer>,
    subscribe: <Values extends readonly unknown[]>(
      { channel }: PagePush<Values>,
      listener: (...values: Values) => void,
    ) => host.subscribe(channel, listener as (...values: readonly unknown[]) => void),
    pathOf: host.pathOf,
  });
}
