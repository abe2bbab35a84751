import {
  type ControlledFrame,
  type InterceptedRequest,
  interceptRequests,
} from './controlled-frame.ts';

const LOCAL_SERVERS = ['127.0.0.1', 'localhost'].flatMap((host) =>
  ['http', 'https', 'ws', 'wss'].map((scheme) => `${scheme}://${host}/*`),
);

/**
 * Keeps the cookies of a local server apart from all other servers on this computer. Browsers send
 * a cookie to every port of its host. So an image or a frame of another local server would get the
 * page's cookies, and could replace them, and such a frame could send requests to the page's server
 * in the user's name.
 *
 * Returns a function that sets the origin whose cookies the view may use.
 */
export function createCookieIsolation(element: ControlledFrame): (origin: string) => void {
  let page: URL | undefined;

  function start(): void {
    const options = { urlPatterns: LOCAL_SERVERS, blocking: true, includeHeaders: 'all' } as const;
    interceptRequests(element, options, {
      beforesendheaders(event) {
        if (isForPageServer(event) && isFromPage(event.request.headers)) return;
        const headers = without('cookie', event.request.headers);
        if (headers) event.setRequestHeaders(headers);
      },
      headersreceived(event) {
        if (isForPageServer(event)) return;
        const headers = event.response && without('set-cookie', event.response.headers);
        if (headers) event.setResponseHeaders(headers);
      },
    });
  }

  const isForPageServer = ({ request }: InterceptedRequest) =>
    new URL(request.url).host === page?.host;

  /** Relies on headers that the browser sets itself. Requests for sockets have only "origin". */
  function isFromPage(headers: Headers): boolean {
    const site = headers.get('sec-fetch-site');
    const origin = headers.get('origin');
    return site === null
      ? origin === null || origin === page?.origin
      : ['same-origin', 'none'].includes(site);
  }

  return (origin) => {
    if (page === undefined) start();
    page = new URL(origin);
  };
}

/** Returns a copy without the header, or undefined if there is no such header. */
function without(name: string, headers: Headers): Headers | undefined {
  if (!headers.has(name)) return undefined;
  const rest = new Headers(headers);
  rest.delete(name);
  return rest;
}
