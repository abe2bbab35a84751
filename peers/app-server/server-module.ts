import { readAccessToken } from '../common/access-token.ts';
import type { Routes, Scenario, StandInRequest, StandInResponse } from '../common/stand-in.ts';
import { NEW_WORKSPACE, type TestUser } from '../common/test-users.ts';

/**
 * What one subsystem finds on the app server: a file of its own, and a row in main.ts. Beside these
 * members it has whatever a test may do with it.
 */
export interface ServerModule {
  readonly routes: Routes;
  readonly scenarios: Readonly<Record<string, Scenario>>;
}

export interface MemberRequest extends StandInRequest {
  readonly person: TestUser;
}

/** A route under "/s/:slug/" that answers the people of that workspace alone. */
export function membersOnly(
  answer: (request: MemberRequest) => StandInResponse | Promise<StandInResponse>,
): Routes[string] {
  return (request) => {
    const person = readAccessToken(request.bearer);
    if (!person) return { status: 401, body: { kind: 'unauthorized' } };
    const open = person.workspace && [person.workspace.slug, NEW_WORKSPACE.slug];
    if (!open?.includes(request.parameters.slug ?? '')) return { status: 404 };
    return answer({ ...request, person });
  };
}

/** A state of their own for each person, by id, or each workspace, by slug, from the first time on. */
export function statePerKey<State>(begin: (key: string) => State): (key: string) => State {
  const states = new Map<string, State>();
  return (key) => {
    const state = states.get(key) ?? begin(key);
    states.set(key, state);
    return state;
  };
}
