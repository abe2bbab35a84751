import { readAccessToken } from '../common/access-token.ts';
import { type StandIn, startStandIn } from '../common/stand-in.ts';

/** The app server's stand-in. By itself: `node peers/app-server/main.ts`, then port 3001. */
export const APP_SERVER_NAME = 'orvane-app-server';
export type AppServer = StandIn<keyof typeof SCENARIOS>;

const WORKSPACE = 'GET /api/workspace';

const SCENARIOS = {
  'not-invited': {
    about: 'the person belongs to no workspace',
    on: WORKSPACE,
    answer: { body: { kind: 'notInvited' } },
  },
  'profile-required': {
    about: 'the profile is not complete',
    on: WORKSPACE,
    answer: { status: 428 },
  },
  unauthorized: {
    about: 'the token is refused',
    on: WORKSPACE,
    answer: { status: 401, body: { kind: 'unauthorized' } },
  },
  'web-page': {
    about: 'a web page in place of an answer',
    on: WORKSPACE,
    answer: { body: '<h1>Welcome to this network</h1>' },
  },
  unavailable: {
    about: 'every request fails',
    on: '*',
    answer: { status: 503, body: '<h1>Service unavailable</h1>' },
  },
  silent: { about: 'nothing is ever answered', on: '*', answer: 'silence' },
} as const;

export function startAppServer({ port }: { readonly port?: number } = {}): Promise<AppServer> {
  return startStandIn({
    name: APP_SERVER_NAME,
    port,
    routes: {
      [WORKSPACE]: ({ bearer }) => {
        const person = readAccessToken(bearer);
        if (!person) return { status: 401, body: { kind: 'unauthorized' } };
        return {
          body: person.workspace ? { kind: 'ok', ...person.workspace } : { kind: 'notInvited' },
        };
      },
    },
    scenarios: SCENARIOS,
  });
}

if (import.meta.main) {
  const { origin } = await startAppServer({ port: 3001 });
  console.log(`App server on ${origin}`);
}
