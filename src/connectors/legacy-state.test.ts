import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createEnabledConnectorsStore } from './enabled-connectors.ts';
import { migrateLegacyLogicalAgentState } from './legacy-state.ts';

test('deletes the files and marks of the old version, and keeps all others', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-lists-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const enabled = createEnabledConnectorsStore(folder);
  const log: string[] = [];
  const migrate = () => migrateLegacyLogicalAgentState(folder, enabled, (line) => log.push(line));
  migrate();
  assert.deepEqual(log, []);

  for (const id of ['user:a/org:b/https://x.example', 'handbook']) enabled.enable(id);
  writeFileSync(join(folder, 'connector-pending-revokes.json'), 'whatever');
  // A folder cannot be deleted as a file.
  mkdirSync(join(folder, 'connector-logical-agents.json'));
  migrate();
  assert.deepEqual(enabled.ids(), ['user:a/org:b/https://x.example']);
  assert.equal(existsSync(join(folder, 'connector-pending-revokes.json')), false);
  assert.match(log.join('\n'), /delete_failed .*\n.*deleted the pending .*\n.*dropped 1 enabled/);
});
