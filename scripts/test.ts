// Everything that must hold before a change lands, the quickest first.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { build } from './build.ts';

const root = dirname(import.meta.dirname);
/** A test file that never ends would hold up all that waits for this run. */
const LONGEST_STEP_MS = 30 * 60_000;
const steps: readonly (readonly [program: string, ...args: string[]])[] = [
  ['tsc', '--project', 'tsconfig.json'],
  ['tsc', '--project', 'tsconfig.pages.json'],
  ['biome', 'ci', '.'],
  ['node', 'scripts/check-layers.ts'],
  ['node', 'tests/support/signed-in.ts'],
  ['node', 'scripts/run-tests.ts'],
];

await build();
// Ctrl+C ends the running step by itself; what it left is still cleared away.
process.on('SIGINT', () => {});
// A run of its own, so that whatever a broken test leaves behind goes with it.
const temporary = mkdtempSync(join(tmpdir(), 'orvane-tests-'));
const env = {
  ...process.env,
  PATH: [join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter),
  // Saves each of the many processes the compilation of what they share.
  NODE_COMPILE_CACHE: join(root, '.cache', 'compiled'),
  TMPDIR: temporary,
  TEMP: temporary,
};
const failed = steps.find(
  ([program, ...args]) =>
    spawnSync(program, args, {
      cwd: root,
      env,
      shell: process.platform === 'win32',
      stdio: 'inherit',
      timeout: LONGEST_STEP_MS,
    }).status !== 0,
);
rmSync(temporary, { recursive: true, force: true, maxRetries: 5 });
process.exitCode = failed ? 1 : 0;
