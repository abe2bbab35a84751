// What can be said of the code without running it: types, style, and the direction of imports.
import { spawnSync } from 'node:child_process';
import { delimiter, dirname, join } from 'node:path';

const root = dirname(import.meta.dirname);
/** A step that never ends would hold up all that waits for this run. */
const LONGEST_STEP_MS = 30 * 60_000;

export type Step = readonly [program: string, ...args: string[]];

export const CHECKS: readonly Step[] = [
  ['tsc', '--project', 'tsconfig.json'],
  ['tsc', '--project', 'tsconfig.pages.json'],
  ['biome', 'ci', '.'],
  ['node', 'scripts/check-layers.ts'],
];

/** One after the other, until one fails. Answers whether none did. */
export function runSteps(steps: readonly Step[], environment: NodeJS.ProcessEnv = {}): boolean {
  const env = {
    ...process.env,
    ...environment,
    PATH: [join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter),
  };
  return steps.every(
    ([program, ...args]) =>
      spawnSync(program, args, {
        cwd: root,
        env,
        shell: process.platform === 'win32',
        stdio: 'inherit',
        timeout: LONGEST_STEP_MS,
      }).status === 0,
  );
}

if (import.meta.main) process.exitCode = runSteps(CHECKS) ? 0 : 1;
