// Checks the types, the style and the layers of the code, without running it.
import { spawnSync } from 'node:child_process';
import { delimiter, dirname, join } from 'node:path';

const root = dirname(import.meta.dirname);
/** Timeout for one step, so that a hanging step cannot block the run. */
const STEP_TIMEOUT_MS = 30 * 60_000;

export type Step = readonly [program: string, ...args: string[]];

export const CHECKS: readonly Step[] = [
  ['tsc', '--project', 'tsconfig.json'],
  ['tsc', '--project', 'tsconfig.pages.json'],
  ['biome', 'ci', '.'],
  ['node', 'scripts/check-layers.ts'],
];

/** Runs the steps one after the other. Returns false as soon as one fails. */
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
        timeout: STEP_TIMEOUT_MS,
      }).status === 0,
  );
}

if (import.meta.main) process.exitCode = runSteps(CHECKS) ? 0 : 1;
