import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeTextAtomic } from '../../../common/atomic-files.ts';

/**
 * Keychain for the browser. On Linux, that is the Secret Service, like for the app itself, unless it
 * is locked or missing.
 */
export type BrowserKeychain = 'default' | 'secret-service' | 'unavailable';

/** Keyrings of Linux desktops, under the browser's names for them. */
const STORES = ['gnome-libsecret', 'kwallet', 'kwallet5', 'kwallet6'] as const;
type PasswordStore = (typeof STORES)[number];

/**
 * Returns the keyring in which the browser keeps the key for the user's website logins. With another
 * keyring, the browser deletes them, so the choice is made once for each profile. By itself, the
 * browser would choose by the desktop of the day.
 */
export function passwordStoreFor(
  profileDirectory: string,
  environment: NodeJS.ProcessEnv = process.env,
): PasswordStore {
  const path = join(profileDirectory, 'orvane-password-store');
  const chosen = existsSync(path) ? readFileSync(path, 'utf8') : undefined;
  const known = STORES.find((store) => store === chosen);
  if (known) return known;
  // Earlier versions of the app left the choice to the browser.
  const isUsed = existsSync(join(profileDirectory, 'Local State'));
  const store = (isUsed ? walletOf(environment) : undefined) ?? 'gnome-libsecret';
  writeTextAtomic(path, store);
  return store;
}

/** Returns the keyring that the browser chooses under KDE, or undefined on another desktop. */
function walletOf(environment: NodeJS.ProcessEnv): PasswordStore | undefined {
  const { XDG_CURRENT_DESKTOP = '', KDE_SESSION_VERSION } = environment;
  if (!XDG_CURRENT_DESKTOP.split(':').includes('KDE')) return undefined;
  return STORES.find((store) => store === `kwallet${KDE_SESSION_VERSION}`) ?? 'kwallet';
}
