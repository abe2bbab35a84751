// Runs the test files that the command line names, or all of them. Tests that start the whole app
// come first, because they take longest.
import { globSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

const named = process.argv.slice(2);
const all = ['tests', 'src', 'peers'].flatMap((folder) =>
  globSync(`${folder}/**/*.test.ts`, { exclude: ['**/node_modules'] }).sort(),
);
/** A tested app and its browser keep two processors busy. */
const concurrency = Math.ceil(availableParallelism() / 2);

/** Timeout for each test. Reasons of failures are printed last, so a hanging test delays them. */
const timeout = 5 * 60_000;

run({ files: named.length > 0 ? named : all, concurrency, timeout })
  .on('test:fail', () => {
    process.exitCode = 1;
  })
  .compose(spec)
  .pipe(process.stdout);
