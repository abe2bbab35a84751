import { readAccessToken } from '../common/access-token.ts';
import type { Routes } from '../common/stand-in.ts';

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
} as const;

/** Tells people which workspace is theirs. */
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
