// Everything that must hold before a change lands, the quickest first.
import { spawnSync } from 'node:child_process';
import { delimiter, dirname, join } from 'node:path';

const root = dirname(import.meta.dirname);
const path = [join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter);

const steps: readonly (readonly [program: string, ...args: string[]])[] = [
  ['tsc', '--project', 'tsconfig.json'],
  ['biome', 'ci', '.'],
  ['node', '--test', 'src/**/*.test.ts'],
];

for (const [program, ...args] of steps) {
  const { status } = spawnSync(program, args, {
    cwd: root,
    env: { ...process.env, PATH: path },
    shell: process.platform === 'win32',
    stdio: 'inherit',
  });
  if (status !== 0) process.exit(status ?? 1);
}
