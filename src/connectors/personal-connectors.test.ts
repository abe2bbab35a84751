import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createPersonalConnectorStore } from './personal-connectors.ts';

function makeFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-lists-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('stores valid connectors for each user, in a file whose name does not reveal the user', (t) => {
  const folder = makeFolder(t);
  const store = createPersonalConnectorStore(folder);
  const owner = '["u1","o1"]';
  assert.deepEqual(store.list(owner), []);
  const notes = store.add(owner, {
    name: ' Notes ',
    url: ' HTTPS://Notes.example:443/a/../mcp? ',
    timeoutSeconds: 600,
  });
  const { id, ...rest } = notes;
  assert.match(id, /^personal_[a-f0-9]{32}$/);
  assert.deepEqual(rest, {
    name: 'Notes',
    mcpUrl: 'https://notes.example/mcp?',
    requestTimeoutMs: 600_000,
  });
  const local = { name: 'Local', url: 'http://[::1]:3200/mcp', timeoutSeconds: 1 };
  const added = store.add(owner, local);
  assert.deepEqual(store.list(owner), [notes, added]);
  assert.deepEqual(store.list('["u2","o1"]'), []);
  const file = 'f6c5ffc98e123e4b4e7229ca7948da1a32ffb75893144d347a460449517dbe7d.json';
  assert.deepEqual(readdirSync(join(folder, 'personal-connectors')), [file]);

  const refusals: readonly (readonly [unknown, RegExp])[] = [
    [[], /^Error: Invalid personal connector/],
    [{ ...local, name: '  ' }, /^Error: Name must/],
    [{ ...local, name: 'x'.repeat(101) }, /^Error: Name must/],
    [{ ...local, url: 'notes' }, /^Error: Invalid MCP URL/],
    [{ ...local, url: `https://x.example/${'x'.repeat(2048)}` }, /^Error: Invalid MCP URL/],
    [{ ...local, url: `https://x.example/${'港'.repeat(400)}` }, /^Error: Invalid MCP URL/],
    ...['http://x.example', 'ftp://x.example', 'https://a@x.example', 'https://x.example?a'].map(
      (url) => [{ ...local, url }, /^Error: Use HTTPS/] as const,
    ),
    ...[0, 1.5, 601, '60'].map(
      (timeoutSeconds) => [{ ...local, timeoutSeconds }, /^Error: Timeout must/] as const,
    ),
    [{ ...local, name: 'NOTES' }, /^Error: This personal name is/],
    [{ ...local, name: 'More' }, /^Error: This personal endpoint is/],
  ];
  for (const [input, message] of refusals) assert.throws(() => store.add(owner, input), message);
  store.remove(owner, id);
  assert.deepEqual(
    store.list(owner).map(({ name }) => name),
    ['Local'],
  );
});

test('reports a damaged file, and does not overwrite it', (t) => {
  const folder = makeFolder(t);
  const store = createPersonalConnectorStore(folder);
  const connector = { name: 'Notes', url: 'https://notes.example/mcp', timeoutSeconds: 60 };
  const row = store.add('o', connector);
  const [name = ''] = readdirSync(join(folder, 'personal-connectors'));
  const path = join(folder, 'personal-connectors', name);
  const damages: readonly (readonly [string, RegExp])[] = [
    ['[{"id"', /damaged/],
    ['{}', /damaged/],
    [JSON.stringify([{ ...row, id: 'notes' }]), /damaged/],
    [JSON.stringify([row, { ...row, requestTimeoutMs: 1500 }]), /Timeout must/],
  ];
  for (const [text, message] of damages) {
    writeFileSync(path, text);
    assert.throws(() => store.list('o'), message);
    assert.throws(() => store.add('o', { ...connector, name: 'Other' }), message);
    assert.throws(() => store.remove('o', row.id), message);
    assert.equal(readFileSync(path, 'utf8'), text);
  }
});
