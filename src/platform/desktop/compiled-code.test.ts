import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { compiledCodeFolder } from './compiled-code.ts';
import type { RunInfo } from './run-info.ts';

test('keeps an installed build’s cache outside its folder, for one version only', (t) => {
  const folder = folderWith(t);
  const caches = join(folder, 'caches');
  const resources = join(folder, 'resources');
  const directory = join(resources, 'app');
  mkdirSync(directory, { recursive: true });
  const start = (version: string) => {
    const description = { version, zavroEnvironment: 'staging' };
    writeFileSync(join(directory, 'package.json'), JSON.stringify(description));
    const run = { system: 'linux', directory, resources } as RunInfo;
    const chosen = compiledCodeFolder(run, { XDG_CACHE_HOME: caches });
    mkdirSync(chosen, { recursive: true });
    writeFileSync(join(chosen, version), '');
  };
  for (const version of ['1.0.0', '1.0.0', '1.1.0']) start(version);
  const kept = readdirSync(caches, { recursive: true }).map(String);
  assert.deepEqual(
    kept.filter((path) => path.includes('1.')),
    ['1.1.0', '1.1.0/1.1.0'].map((path) => join('zavro-desk-staging-code', path)),
  );
  assert.deepEqual(readdirSync(directory), ['package.json']);
});
