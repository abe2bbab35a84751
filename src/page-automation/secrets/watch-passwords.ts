import { WORLD_NAME } from '../actions/isolated-world.ts';
import { pageFunction } from '../actions/page-function.ts';

/** Script for each new document that remembers the password fields in which the user types. */
export const WATCH_PASSWORDS = {
  source: `(${pageFunction(new URL('page/watch-passwords.ts', import.meta.url))})()`,
  worldName: WORLD_NAME,
  runImmediately: true,
};
