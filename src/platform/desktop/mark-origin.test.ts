import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith, readText } from '../../../tests/support/folder.ts';
import { markOrigin, quarantineValue } from './mark-origin.ts';

test('marks downloads on macOS with the time and the app’s name', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_700_000_000_500 });
  assert.equal(quarantineValue('A;B'), '0081;6553f100;A B;');
});

test('marks downloads on Windows with the zone of the internet', async (t) => {
  const folder = folderWith(t, { 'setup.exe': '' });
  // Other systems take the name of the stream as an ordinary file name.
  await markOrigin(join(folder, 'setup.exe'), { system: 'win32', appName: '' });
  assert.equal(readText(folder, 'setup.exe:Zone.Identifier'), '[ZoneTransfer]\r\nZoneId=3\r\n');
});
