// The test files that the command line names; without any, everything that must hold before a change
// lands, the quickest first.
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
// Ctrl+C ends the running step by itself; what it left is still cleared away.
process.on('SIGINT', () => {});
// A run of its own, so that whatever a broken test leaves behind goes with it.
const temporary = mkdtempSync(join(tmpdir(), 'orvane-tests-'));
// Some tests give up the rights of root for a while, and must still find their folders.
chmodSync(temporary, 0o711);
const passed = runSteps(
  files.length > 0 ? [['node', 'scripts/run-tests.ts', ...files]] : everything,
  {
    // Saves each of the many processes the compilation of what they share.
    NODE_COMPILE_CACHE: join(root, '.cache', 'compiled'),
    TMPDIR: temporary,
    TEMP: temporary,
  },
);
rmSync(temporary, { recursive: true, force: true, maxRetries: 5 });
process.exitCode = passed ? 0 : 1;
