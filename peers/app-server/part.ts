import { readAccessToken } from '../common/access-token.ts';
import { NEW_WORKSPACE, type Person } from '../common/people.ts';
import type { Answer, Routes, Scenario, StandInRequest } from '../common/stand-in.ts';

/**
 * What one subsystem finds on the app server: a file of its own, and a row in main.ts. Beside these
 * members it has whatever a test may do with it.
 */
export interface Part {
  readonly routes: Routes;
  readonly scenarios: Readonly<Record<string, Scenario>>;
}

export interface MemberRequest extends StandInRequest {
  readonly person: Person;
}

/** A route under "/s/:slug/" that answers the people of that workspace alone. */
export function forMembers(
  answer: (request: MemberRequest) => Answer | Promise<Answer>,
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
export function stateFor<State>(begin: (key: string) => State): (key: string) => State {
  const states = new Map<string, State>();
  return (key) => {
    const state = states.get(key) ?? begin(key);
    states.set(key, state);
    return state;
  };
}
