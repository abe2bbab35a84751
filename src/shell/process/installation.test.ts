import assert from 'node:assert/strict';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { bundledHarnessVersion } from './installation.ts';

test('reads the version of the installed harness, or else the one that the app requires', (t) => {
  const needed = '{"dependencies":{"@kestrova-ai/ravk":" 0.2.2-rc.1 "}}';
  const cases: readonly (readonly [installed: string, app: string, version: string | undefined])[] =
    [
      ['{"version":"0.3.0"}', needed, '0.3.0'],
      ['{"version":" "}', needed, '0.2.2-rc.1'],
      ['{', '{"dependencies":[]}', undefined],
    ];
  for (const [installed, app, version] of cases) {
    const folder = folderWith(t, {
      'node_modules/@kestrova-ai/ravk/package.json': installed,
      'package.json': app,
    });
    assert.equal(bundledHarnessVersion(folder), version);
  }
});
