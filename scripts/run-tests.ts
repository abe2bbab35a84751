// Runs every test file, those first that start the whole app, because they take longest.
import { globSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

const files = ['tests', 'src', 'peers'].flatMap((folder) =>
  globSync(`${folder}/**/*.test.ts`, { exclude: ['**/node_modules'] }).sort(),
);
/** More than there are processors: half of the time an app under test waits, for its own programs. */
const concurrency = Math.ceil(availableParallelism() * 1.5);

run({ files, concurrency })
  .on('test:fail', () => {
    process.exitCode = 1;
  })
  .compose(spec)
  .pipe(process.stdout);
