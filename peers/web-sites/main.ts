import { setTimeout as wait } from 'node:timers/promises';
import {
  type Routes,
  type StandIn,
  type StandInResponse,
  startStandIn,
} from '../common/stand-in.ts';
import {
  ACCOUNT_PAGE,
  BUTTONS_PAGE,
  FORM_PAGE,
  FRAME_PAGE,
  ferriesPage,
  HOME_PAGE,
  NEW_WINDOWS_PAGE,
  ORDERS_PAGE,
  SAVED_PAGE,
  SIGN_IN_PAGE,
  SLOW_PAGE,
} from './pages.ts';

export const WEB_SITES_NAME = 'web-sites';
export const WEB_SITES_PORT = 3400;

/**
 * Web sites for the user and the agent: the same few pages under every host name that ends in
 * ".test". Only a browser that was started with `browserArguments` finds them, such as
 * http://shop.test/form. `node peers/web-sites/main.ts` starts them alone.
 */
export interface WebSites extends StandIn<keyof typeof SCENARIOS> {
  readonly browserArguments: readonly string[];
}

const SCENARIOS = {
  unavailable: { about: 'every page fails', on: '*', response: { status: 503, body: 'Too busy' } },
  silent: { about: 'no request gets a response', on: '*', response: 'silence' },
} as const;

const COOKIE = 'person';
const A_YEAR = 365 * 24 * 60 * 60;

const routes: Routes = {
  'GET /': ({ headers }) => ({ body: HOME_PAGE(headers.host ?? '') }),
  'GET /form': () => ({ body: FORM_PAGE }),
  'GET /sign-in': () => ({ body: SIGN_IN_PAGE }),
  'POST /sign-in': ({ body }) => ({
    status: 303,
    headers: {
      location: '/account',
      'set-cookie': `${COOKIE}=${encodeURIComponent(String(body.name))}; Max-Age=${A_YEAR}`,
    },
  }),
  'GET /account': ({ headers }) => {
    const name = new RegExp(`\\b${COOKIE}=([^;]+)`).exec(headers.cookie ?? '')?.[1];
    return { body: ACCOUNT_PAGE(name && decodeURIComponent(name)) };
  },
  /** Redirects to the address in `to`. */
  'GET /moved': ({ path }) => redirect(queryOf(path).get('to') ?? '/'),
  'GET /frame': () => ({ body: FRAME_PAGE }),
  'GET /saved': async () => {
    await wait(500, undefined, { ref: false });
    return { body: SAVED_PAGE };
  },
  'GET /windows': () => ({ body: NEW_WINDOWS_PAGE }),
  'GET /orders': () => ({ body: ORDERS_PAGE }),
  'GET /ferries': () => ({ body: ferriesPage('en') }),
  'GET /zh/ferries': () => ({ body: ferriesPage('zh') }),
  /** Has `count` buttons. */
  'GET /buttons': ({ path }) => ({ body: BUTTONS_PAGE(Number(queryOf(path).get('count') ?? 10)) }),
  'GET /report.pdf': () => ({ headers: { 'content-type': 'application/pdf' }, body: '%PDF-1.4' }),
  'GET /report.csv': () => ({
    headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment' },
    body: 'month,sales\nMay,12\n',
  }),
  /** Never finishes loading, and meanwhile navigates to the address in `to`. */
  'GET /unfinished': () => ({ body: SLOW_PAGE }),
  /** Responds after `seconds`. */
  'GET /slow': async ({ path, headers }) => {
    await wait(1000 * Number(queryOf(path).get('seconds') ?? 3), undefined, { ref: false });
    return { body: HOME_PAGE(headers.host ?? '') };
  },
};

export async function startWebSites({ port }: { readonly port?: number } = {}): Promise<WebSites> {
  const sites = await startStandIn({ name: WEB_SITES_NAME, port, routes, scenarios: SCENARIOS });
  return Object.freeze({ ...sites, browserArguments: browserArgumentsFor(sites.origin) });
}

/** Returns the arguments with which a browser finds the web sites that listen there. */
export function browserArgumentsFor(origin: string): readonly string[] {
  return [`--host-resolver-rules=MAP *.test ${new URL(origin).host}`];
}

function queryOf(path: string): URLSearchParams {
  return new URL(path, 'http://site').searchParams;
}

function redirect(location: string): StandInResponse {
  return { status: 302, headers: { location } };
}

if (import.meta.main) {
  const { browserArguments } = await startWebSites({ port: WEB_SITES_PORT });
  console.log(`ORVANE_BROWSER_ARGUMENTS='${JSON.stringify(browserArguments)}'`);
}
