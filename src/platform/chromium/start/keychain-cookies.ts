import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** The browser puts this before each value that it has encrypted with a key from the keychain. */
const KEYCHAIN_PREFIX = 'v11';

/**
 * Protects the users' website logins in guest partitions. A browser without the keychain deletes all
 * cookies that it cannot decrypt, so their files are renamed for that time. Call before each start of
 * the browser.
 */
export function protectKeychainCookies(partitionsDirectory: string, hasKeychain: boolean): void {
  if (!existsSync(partitionsDirectory)) return;
  for (const partition of readdirSync(partitionsDirectory)) {
    const cookies = join(partitionsDirectory, partition, 'Cookies');
    const protectedCookies = `${cookies}.locked`;
    if (hasKeychain) moveDatabase(protectedCookies, cookies);
    // If there are protected cookies, the others are from another run without the keychain.
    else if (!existsSync(protectedCookies) && hasKeychainCookies(cookies)) {
      moveDatabase(cookies, protectedCookies);
    }
  }
}

function hasKeychainCookies(path: string): boolean {
  return existsSync(path) && readFileSync(path).includes(KEYCHAIN_PREFIX);
}

/** Moves a database together with its journal, which the database needs after a crash. */
function moveDatabase(from: string, to: string): void {
  if (!existsSync(from)) return;
  rmSync(`${to}-journal`, { force: true });
  if (existsSync(`${from}-journal`)) renameSync(`${from}-journal`, `${to}-journal`);
  renameSync(from, to);
}
