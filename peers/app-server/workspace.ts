import { readAccessToken } from '../common/access-token.ts';
import type { Routes } from '../common/stand-in.ts';
import { NEW_WORKSPACE } from '../common/test-users.ts';

const WORKSPACE = 'GET /api/workspace';

const SCENARIOS = {
  'not-invited': {
    about: 'the user belongs to no workspace',
    on: WORKSPACE,
    response: { body: { kind: 'notInvited' } },
  },
  'workspace-moved': {
    about: 'the user has moved to another workspace; a refresh of the connectors notices it',
    on: WORKSPACE,
    response: { body: { kind: 'ok', ...NEW_WORKSPACE } },
  },
  'profile-required': {
    about: 'the profile is not complete',
    on: WORKSPACE,
    response: { status: 428 },
  },
  unauthorized: {
    about: 'the token is rejected',
    on: WORKSPACE,
    response: { status: 401, body: { kind: 'unauthorized' } },
  },
  'unknown-format': {
    about: 'the response has a format of the future',
    on: WORKSPACE,
    response: { body: { kind: 'guest' } },
  },
} as const;

/** Creates the route that tells users their workspace. */
export function createWorkspaceCheck() {
  return {
    scenarios: SCENARIOS,
    routes: {
      [WORKSPACE]: ({ bearer }) => {
        const user = readAccessToken(bearer);
        if (!user) return { status: 401, body: { kind: 'unauthorized' } };
        return {
          body: user.workspace ? { kind: 'ok', ...user.workspace } : { kind: 'notInvited' },
        };
      },
    } satisfies Routes,
  };
}
