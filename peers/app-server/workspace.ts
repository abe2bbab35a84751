import { readAccessToken } from '../common/access-token.ts';
import type { Routes } from '../common/stand-in.ts';
import { NEW_WORKSPACE } from '../common/test-users.ts';

const WORKSPACE = 'GET /api/workspace';

const SCENARIOS = {
  'not-invited': {
    about: 'the person belongs to no workspace',
    on: WORKSPACE,
    answer: { body: { kind: 'notInvited' } },
  },
  'workspace-moved': {
    about: 'the person belongs to another workspace now; a refresh of the connectors asks for it',
    on: WORKSPACE,
    answer: { body: { kind: 'ok', ...NEW_WORKSPACE } },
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
} as const;

/** Creates the route that tells users their workspace. */
export function createWorkspaceCheck() {
  return {
    scenarios: SCENARIOS,
    routes: {
      [WORKSPACE]: ({ bearer }) => {
        const person = readAccessToken(bearer);
        if (!person) return { status: 401, body: { kind: 'unauthorized' } };
        return {
          body: person.workspace ? { kind: 'ok', ...person.workspace } : { kind: 'notInvited' },
        };
      },
    } satisfies Routes,
  };
}
