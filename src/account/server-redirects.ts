import { discardBody } from '../common/discard-body.ts';
import type { FetchOptions, NetworkFetch } from '../platform/platform.ts';
import { parseWebAddress } from './server-requests.ts';

const MAX_REDIRECTS = 5;

/**
 * Returns a function that follows redirects of the app server and its storage, also to other
 * origins. The first of these ends the use of the access token, even if a later redirect leads back.
 */
export function withServerRedirects(request: NetworkFetch, appOrigin: string): NetworkFetch {
  async function follow(address: string, options: FetchOptions, left: number): Promise<Response> {
    const response = await request(address, { ...options, redirect: 'manual' });
    const location = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || location === null) return response;
    discardBody(response);
    if (left === 0) throw new Error('The server redirects without end.');
    const target = parseWebAddress(URL.parse(location, address)?.href, appOrigin);
    if (!target) throw new Error('The server redirects to an address that is not allowed.');
    const { authorization: _, ...withoutToken } = options.headers ?? {};
    const isSameOrigin = target.origin === new URL(address).origin;
    const next = isSameOrigin ? options : { ...options, headers: withoutToken };
    return follow(target.href, next, left - 1);
  }
  return (address, options = {}) => follow(address, options, MAX_REDIRECTS);
}
