import type { ControlledFrame } from './controlled-frame.ts';

/** Missing in the library of types. */
export interface HeadersEvent extends Event {
  readonly request: { readonly url: string; readonly headers: Headers };
  readonly response: { readonly headers: Headers } | null;
  setRequestHeaders(headers: Headers): void;
  setResponseHeaders(headers: Headers): void;
}

const LOCAL_SERVERS = ['127.0.0.1', 'localhost'].flatMap((host) =>
  ['http', 'https', 'ws', 'wss'].map((scheme) => `${scheme}://${host}/*`),
);

/**
 * A cookie goes to every port of its host. So a page's cookies would go to any other server on this
 * computer that a picture or a frame in the page leads to, and that server could replace them. And a
 * frame of another server would give the page's own server orders in the person's name.
 */
export function createCookieIsolation(element: ControlledFrame): (origin: string) => void {
  let page: URL | undefined;

  function begin(): void {
    const interceptor = element.request.createWebRequestInterceptor({
      urlPatterns: LOCAL_SERVERS,
      blocking: true,
      includeHeaders: 'all',
    });
    const on = (name: string, listener: (event: HeadersEvent) => void) =>
      interceptor.addEventListener(name, (event) => listener(event as HeadersEvent));
    const toPageServer = (event: HeadersEvent) => new URL(event.request.url).host === page?.host;
    on('beforesendheaders', (event) => {
      if (toPageServer(event) && isOfPage(event.request.headers)) return;
      const headers = without('cookie', event.request.headers);
      if (headers) event.setRequestHeaders(headers);
    });
    on('headersreceived', (event) => {
      if (toPageServer(event)) return;
      const headers = event.response && without('set-cookie', event.response.headers);
      if (headers) event.setResponseHeaders(headers);
    });
  }

  /** The browser's own word for who asks, which sockets lack. */
  function isOfPage(headers: Headers): boolean {
    const site = headers.get('sec-fetch-site');
    const origin = headers.get('origin');
    return site === null
      ? origin === null || origin === page?.origin
      : ['same-origin', 'none'].includes(site);
  }

  return (origin) => {
    if (page === undefined) begin();
    page = new URL(origin);
  };
}

function without(name: string, headers: Headers): Headers | undefined {
  if (!headers.has(name)) return undefined;
  const rest = new Headers(headers);
  rest.delete(name);
  return rest;
}
