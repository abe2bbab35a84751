import { WORLD_NAME } from '../actions/isolated-world.ts';
import { pageFunction } from '../actions/page-function.ts';
import { SECRET_FIELDS } from './secret-fields.ts';

/** Script for each new document that remembers the passwords that the user types. */
export const WATCH_PASSWORDS = {
  source: `(${pageFunction(new URL('page/watch-passwords.ts', import.meta.url), SECRET_FIELDS)})()`,
  worldName: WORLD_NAME,
  runImmediately: true,
};
