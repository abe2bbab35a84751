import { readText } from '../../common/limit-body.ts';
import type { NetworkFetch, NetworkRequest } from '../platform.ts';

/** Reads every body immediately, because the caller may read it later or never. */
export function createNetworkRequest(fetch: NetworkFetch): NetworkRequest {
  return async (url, init) => {
    const response = await fetch(url, init);
    const body = readText(response, init.maxBytes);
    body.catch(() => undefined);
    return { status: response.status, text: () => body };
  };
}
