import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { test } from 'node:test';
import { listProcesses, processTree } from './processes.ts';

test('a program is known by its number, its parent and its start', async () => {
  const systems = [process.platform, ...(existsSync('/bin/ps') ? (['darwin'] as const) : [])];
  for (const system of systems) {
    const [first, second] = [await listProcesses(system), await listProcesses(system)];
    const own = first.find(({ id }) => id === process.pid);
    assert.equal(own?.parent, process.ppid);
    assert.ok(second.some(({ id, started }) => id === own.id && started >= own.started));
    assert.ok(processTree(process.ppid, first).includes(own));
  }
});

test('a program that is older than its parent belongs to another one', () => {
  const program = (id: number, parent: number, started: string) => ({ id, parent, started });
  const programs = [
    program(1, 0, '1'),
    program(7, 1, '5'),
    program(8, 7, '6'),
    program(9, 8, '6'),
    // Its parent had the number 7 before.
    program(3, 7, '2'),
  ];
  assert.deepEqual(
    processTree(7, programs).map(({ id }) => id),
    [7, 8, 9],
  );
});
