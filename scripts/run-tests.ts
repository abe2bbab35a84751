// Runs every test file, those first that start the whole app, because they take longest.
import { globSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

const files = ['tests', 'src', 'peers'].flatMap((folder) =>
  globSync(`${folder}/**/*.test.ts`, { exclude: ['**/node_modules'] }).sort(),
);
/** An app under test and its browser keep two processors busy; more of them only wait longer. */
const concurrency = Math.ceil(availableParallelism() / 2);

run({ files, concurrency })
  .on('test:fail', () => {
    process.exitCode = 1;
  })
  .compose(spec)
  .pipe(process.stdout);
