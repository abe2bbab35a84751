import assert from 'node:assert/strict';
import { test } from 'node:test';
import { signedInState } from './session.ts';
import type { NextSessionState } from './session-state.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';

const SIGNED_OUT = { status: 'signed-out', reason: 'signed-out' } as const;
const ANN = { ...SIGNED_IN, workspaceSlug: 'juniper' };

test('work for a user ends when the user or the workspace changes, not when more becomes known', () => {
  const unnamed = { ...SIGNED_IN, user: undefined };
  const cases: readonly (readonly [NextSessionState, NextSessionState, ends: boolean])[] = [
    [unnamed, SIGNED_IN, false],
    [SIGNED_IN, ANN, false],
    [ANN, { ...ANN, workspaceName: 'Juniper Works' }, false],
    [ANN, { ...ANN, user: { id: 'ben' } }, true],
    [ANN, { ...ANN, workspaceSlug: 'birch' }, true],
    [ANN, SIGNED_IN, true],
    [ANN, SIGNED_OUT, true],
  ];
  for (const [before, after, ends] of cases) {
    const { session, change } = createScriptedSession(before);
    const signal = signedInState(session)?.signal;
    const states: unknown[] = [];
    session.subscribe(() => states.push(signal?.aborted));
    change(after);
    assert.deepEqual(states, [ends], `${JSON.stringify(before)} to ${JSON.stringify(after)}`);
  }
});

test('work for a user ends as soon as sign-out begins, and the next sign-in is a new one', () => {
  const { session, change } = createScriptedSession(ANN);
  const first = signedInState(session);
  session.beginSignOut();
  assert.equal(first?.signal.aborted, true);
  assert.equal(signedInState(session), undefined);
  // Servers are still told of the sign-out, for which the user must stay known.
  assert.equal(session.getState().status, 'signed-in');
  // The response to a workspace request can still arrive.
  session.rememberWorkspace('birch', 'Birch Works');
  assert.equal(signedInState(session), undefined);

  change(SIGNED_OUT);
  session.beginSignOut();
  change(ANN);
  assert.equal(signedInState(session)?.signal.aborted, false);
});
