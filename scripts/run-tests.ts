// Runs the test files that the command line names, else every one: those first that start the whole app,
// because they take longest.
import { globSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

const named = process.argv.slice(2);
const all = ['tests', 'src', 'peers'].flatMap((folder) =>
  globSync(`${folder}/**/*.test.ts`, { exclude: ['**/node_modules'] }).sort(),
);
/** An app under test and its browser keep two processors busy; more of them only wait longer. */
const concurrency = Math.ceil(availableParallelism() / 2);

/** For one test. Whatever still waits by then would wait for ever, and say nothing. */
const timeout = 10 * 60_000;

run({ files: named.length > 0 ? named : all, concurrency, timeout })
  .on('test:fail', () => {
    process.exitCode = 1;
  })
  .compose(spec)
  .pipe(process.stdout);
