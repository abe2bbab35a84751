import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserSystems } from './browser-systems.ts';
import { parseGraphicsLoss } from './process-loss.ts';

test("recognizes crashes in the browser's error output", () => {
  const line = (status: number | string) =>
    `[25:25:1231/133953.5:ERROR:content/browser/gpu/gpu_process_host.cc:1044] GPU process exited unexpectedly: exit_code=${status}`;
  const lines = [
    line(11),
    line(11 + 0x80),
    line(34 << 8),
    line(9),
    `${line(11)} or so`,
    'exit_code=11',
  ];
  assert.deepEqual(
    lines.map((text) => parseGraphicsLoss(text, browserSystems.linux)),
    [
      { reason: 'crashed', exitCode: 11 },
      { reason: 'crashed', exitCode: 11 },
      { reason: 'crashed', exitCode: 34 },
      { reason: 'killed', exitCode: 9 },
      undefined,
      undefined,
    ],
  );
});
