import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { test } from 'node:test';
import { listProcesses, processTree } from './processes.ts';

test('identifies a process by its id, its parent and its start time', async () => {
  const systems = [process.platform, ...(existsSync('/bin/ps') ? (['darwin'] as const) : [])];
  for (const system of systems) {
    const [first, second] = [await listProcesses(system), await listProcesses(system)];
    const own = first.find(({ id }) => id === process.pid);
    assert.equal(own?.parent, process.ppid);
    assert.ok(second.some(({ id, started }) => id === own.id && started >= own.started));
    assert.ok(processTree(process.ppid, first).includes(own));
  }
});

test('ignores processes that are older than their supposed parent', () => {
  const info = (id: number, parent: number, started: string) => ({ id, parent, started });
  const processes = [
    info(1, 0, '1'),
    info(7, 1, '5'),
    info(8, 7, '6'),
    info(9, 8, '6'),
    // Its parent was an earlier process with the id 7.
    info(3, 7, '2'),
  ];
  assert.deepEqual(
    processTree(7, processes).map(({ id }) => id),
    [7, 8, 9],
  );
});
