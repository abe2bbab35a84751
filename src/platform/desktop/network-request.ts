import * as http from 'node:http';
import * as https from 'node:https';
import { text } from 'node:stream/consumers';
import { limited } from '../../common/limited.ts';
import type { NetworkRequest } from '../platform.ts';
import { type ProxySettings, proxyFor } from './system-proxy.ts';

type Init = Parameters<NetworkRequest>[1];

const REDIRECTS = [301, 302, 303, 307, 308];
const MOST_REDIRECTS = 5;

/**
 * Requests of the app itself. Each has a connection of its own, so that none fails on one that the
 * server was just closing, and nothing is kept between two: no cookie, no answer.
 */
export function createNetworkRequest(proxies: () => Promise<ProxySettings>): NetworkRequest {
  async function send(address: URL, init: Init): Promise<http.IncomingMessage> {
    const proxy = proxyFor(address, await proxies());
    const { request, Agent } = address.protocol === 'https:' ? https : http;
    const agent = new Agent({ proxyEnv: { HTTP_PROXY: proxy, HTTPS_PROXY: proxy } });
    return new Promise((resolve, reject) => {
      const { method, headers, signal } = init;
      request(address, { agent, method, headers, signal }, resolve)
        .on('error', reject)
        .end(init.body);
    });
  }

  async function follow(
    address: URL,
    init: Init,
    redirects: number,
  ): Promise<http.IncomingMessage> {
    const response = await send(address, init);
    const { statusCode = 0, headers } = response;
    if (!REDIRECTS.includes(statusCode) || headers.location === undefined) return response;
    response.destroy();
    const target = new URL(headers.location, address);
    if (redirects === 0) throw new Error(`${address.origin} redirects without end.`);
    if (target.origin !== address.origin && carriesSecret(init)) {
      throw new Error(`${address.origin} redirects a request with a secret to ${target.origin}.`);
    }
    return follow(target, redirected(init, statusCode), redirects - 1);
  }

  return async (url, init) => {
    try {
      const response = await follow(new URL(url), init, MOST_REDIRECTS);
      const body = text(limited(response));
      // The caller may read it later, or never.
      body.catch(() => undefined);
      return { status: response.statusCode ?? 0, text: () => body };
    } catch (error) {
      init.signal?.throwIfAborted();
      throw error;
    }
  };
}

/** Every body that the app sends may hold a token. */
function carriesSecret({ headers, body }: Init): boolean {
  return body !== undefined || Object.keys(headers).some((name) => /^authorization$/i.test(name));
}

/** After these answers everybody goes on with a plain GET. */
function redirected(init: Init, status: number): Init {
  const changes = status === 303 || (status < 303 && init.method === 'POST');
  if (!changes) return init;
  const { body, ...rest } = init;
  return { ...rest, method: 'GET' };
}
