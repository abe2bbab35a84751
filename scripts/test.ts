// Runs the test files that the command line names. Without names, runs all checks and tests, the
// fastest first.
import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { build } from './build.ts';
import { CHECKS, runSteps, type Step } from './check.ts';

const root = dirname(import.meta.dirname);
const files = process.argv.slice(2);
const everything: readonly Step[] = [
  ...CHECKS,
  ['node', 'tests/support/signed-in-data.ts'],
  ['node', 'scripts/run-tests.ts'],
];

await build();
// Ctrl+C ends the running step, and this process then removes the temporary files.
process.on('SIGINT', () => {});
// The temporary folder of this run. Removing it also removes what a failed test has left.
const temporary = mkdtempSync(join(tmpdir(), 'orvane-tests-'));
// Some tests drop root rights for a while, and must still reach their folders.
chmodSync(temporary, 0o711);
const passed = runSteps(
  files.length > 0 ? [['node', 'scripts/run-tests.ts', ...files]] : everything,
  {
    // The many processes share their compiled code.
    NODE_COMPILE_CACHE: join(root, '.cache', 'compiled'),
    TMPDIR: temporary,
    TEMP: temporary,
  },
);
rmSync(temporary, { recursive: true, force: true, maxRetries: 5 });
process.exitCode = passed ? 0 : 1;
