import type { ControlledFrame } from './controlled-frame.ts';

/** Missing in the library of types. */
interface HeadersEvent extends Event {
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
 * computer that a picture or a frame in the page leads to, and that server could replace them.
 */
export function createCookieKeeper(element: ControlledFrame): (origin: string) => void {
  let host: string | undefined;

  function begin(): void {
    const interceptor = element.request.createWebRequestInterceptor({
      urlPatterns: LOCAL_SERVERS,
      blocking: true,
      includeHeaders: 'all',
    });
    const withStrangers = (name: string, work: (event: HeadersEvent) => void) =>
      interceptor.addEventListener(name, (event) => {
        const headersEvent = event as HeadersEvent;
        if (new URL(headersEvent.request.url).host !== host) work(headersEvent);
      });
    withStrangers('beforesendheaders', (event) => {
      const headers = without('cookie', event.request.headers);
      if (headers) event.setRequestHeaders(headers);
    });
    withStrangers('headersreceived', (event) => {
      const headers = event.response && without('set-cookie', event.response.headers);
      if (headers) event.setResponseHeaders(headers);
    });
  }

  return (origin) => {
    if (host === undefined) begin();
    host = new URL(origin).host;
  };
}

function without(name: string, headers: Headers): Headers | undefined {
  if (!headers.has(name)) return undefined;
  const rest = new Headers(headers);
  rest.delete(name);
  return rest;
}
