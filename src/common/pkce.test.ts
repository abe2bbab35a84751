import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createCodeChallenge, createCodeVerifier, createState, verifyState } from './pkce.ts';

test('creates the code challenge that RFC 7636 defines', () => {
  // The example of RFC 7636, appendix B.
  assert.equal(
    createCodeChallenge('dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk'),
    'E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM',
  );
  assert.match(createCodeVerifier(), /^[\w-]{43}$/);
  assert.match(createState(), /^[\w-]{22}$/);
});

test('accepts only the expected state', () => {
  const state = createState();
  assert.equal(verifyState(state, state), true);
  for (const received of [undefined, '', `${state}x`, state.slice(1), createState()]) {
    assert.equal(verifyState(state, received), false);
  }
  assert.equal(verifyState('', ''), false);
});
