import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createChromeLook } from './look-client.ts';

const never = new AbortController().signal;

function lookOver(answer: () => Response | Promise<Response>) {
  return createChromeLook({
    request: async () => answer(),
    harnessUrl: () => 'http://127.0.0.1:1/',
    authToken: () => undefined,
  });
}

test('explains to the agent why a picture cannot be described', async () => {
  const refused = { ok: false, code: 'no-credits', message: 'The account is empty.' };
  const cases: readonly (readonly [() => Response, string, RegExp])[] = [
    [() => new Response('', { status: 404 }), 'unavailable', /浏览器操作 plugin, which is off/],
    [() => new Response('<html>', { status: 502 }), 'unavailable', /HTTP 502/],
    [() => Response.json([]), 'unavailable', /could not be read\./],
    [() => Response.json(refused), 'no-credits', /The account is empty/],
    [() => Response.json({ ...refused, code: 'no credits' }), 'unavailable', /empty/],
    [() => assert.fail('no network'), 'unavailable', /could not reach/],
  ];
  for (const [answer, code, message] of cases) {
    await assert.rejects(lookOver(answer).choose(never), { code, message });
  }
  await lookOver(() => Response.json({ ok: true }, { status: 500 })).choose(never);
});

test('cancels the request to the vision model with its call', async () => {
  const leaving = new AbortController();
  const call = lookOver(() => new Promise<Response>(() => {})).choose(leaving.signal);
  leaving.abort(new Error('stopped'));
  await assert.rejects(call, /stopped/);
});
