import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseConnectorStorageKey } from '../storage-key.ts';
import { connectorFromCatalog, connectorFromPersonal } from './descriptor.ts';

test("uses different storage keys for each user, and for the user's own connectors", () => {
  const owner = { userId: 'a/b 1', organizationId: 'org' };
  const url = 'https://notes.example/mcp?x=/1';
  const service = { id: 'notes', name: 'Notes', kind: 'external', requestTimeoutMs: 1 } as const;
  const { storageKey } = connectorFromCatalog({ ...service, url }, owner);
  assert.equal(storageKey, `user:a%2Fb%201/org:org/${url}`);
  assert.deepEqual(parseConnectorStorageKey(storageKey), { ...owner, url });
  const personal = connectorFromPersonal({ ...service, mcpUrl: url }, owner);
  assert.equal(personal.storageKey, `user:a%2Fb%201/org:personal%3Aorg/${url}`);
  for (const key of ['notes', 'user:%/org:o/u', 'user:a/org:/u', 'user:a/org:o/']) {
    assert.equal(parseConnectorStorageKey(key), undefined);
  }
});
