import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../../../tests/support/until.ts';
import { powerShell } from './power-shell.ts';
import { showTray } from './tray.ts';

test('reports what the user has chosen in the tray menu', {
  skip: process.platform === 'win32',
}, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-tray-'));
  const program = join(folder, powerShell('').program);
  writeFileSync(
    program,
    '#!/bin/sh\necho "$VALUE_3|$VALUE_4" > "$0.shown"\nprintf "icon\\r\\n2\\r\\n1\\r\\n0\\r\\n"\ncat\necho gone >> "$0.shown"\n',
  );
  chmodSync(program, 0o755);
  const { PATH } = process.env;
  process.env.PATH = `${folder}:${PATH}`;
  t.after(() => {
    process.env.PATH = PATH;
    rmSync(folder, { recursive: true });
  });

  const chosen: string[] = [];
  const item = (label: string) => ({ label, run: () => void chosen.push(label) });
  const hide = showTray(
    {
      iconPath: '/icon.png',
      tooltip: 'Orvane AI',
      items: [item('Show'), 'separator', item('Exit')],
      onClick: () => void chosen.push('icon'),
    },
    { system: 'win32', log: assert.fail },
  );
  await eventually(() => chosen.length === 3);
  assert.deepEqual(chosen, ['icon', 'Exit', 'Show']);
  const shown = () => readFileSync(`${program}.shown`, 'utf8');
  assert.equal(shown(), 'Orvane AI|Show\n-\nExit\n');
  hide();
  await eventually(() => shown().endsWith('gone\n'));
});
