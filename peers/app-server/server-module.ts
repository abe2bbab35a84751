import { readAccessToken } from '../common/access-token.ts';
import type { Routes, Scenario, StandInRequest, StandInResponse } from '../common/stand-in.ts';
import { NEW_WORKSPACE, type TestUser } from '../common/test-users.ts';

/**
 * The part of the app server that one subsystem uses. It has its own file, and a line in main.ts.
 * Its other members are for tests.
 */
export interface ServerModule {
  readonly routes: Routes;
  readonly scenarios: Readonly<Record<string, Scenario>>;
}

export interface MemberRequest extends StandInRequest {
  readonly user: TestUser;
}

/**
 * Wraps the handler of a route under "/s/:slug/", so that it responds only to members of the
 * workspace.
 */
export function membersOnly(
  handle: (request: MemberRequest) => StandInResponse | Promise<StandInResponse>,
): Routes[string] {
  return (request) => {
    const user = readAccessToken(request.bearer);
    if (!user) return { status: 401, body: { kind: 'unauthorized' } };
    const open = user.workspace && [user.workspace.slug, NEW_WORKSPACE.slug];
    if (!open?.includes(request.parameters.slug ?? '')) return { status: 404 };
    return handle({ ...request, user });
  };
}

/**
 * Returns a function that creates the state for a key when it is first needed, and then keeps it.
 */
export function statePerKey<State>(begin: (key: string) => State): (key: string) => State {
  const states = new Map<string, State>();
  return (key) => {
    const state = states.get(key) ?? begin(key);
    states.set(key, state);
    return state;
  };
}
