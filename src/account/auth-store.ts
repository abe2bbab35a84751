import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../common/atomic-files.ts';
import { errorClassOf, errorCode } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import { isFiniteNumber, isRecord, nonEmptyText, parseJsonObject } from '../common/records.ts';
import { setAsideUnless } from '../common/set-aside.ts';
import type { SecretStore } from '../platform/platform.ts';
import type { SessionUser } from './session.ts';

/** The stored session. If all members are undefined, nobody is signed in on this computer. */
export interface AuthRecord {
  readonly accessToken?: string | undefined;
  readonly refreshToken?: string | undefined;
  readonly accessTokenExpiresAt?: number | undefined;
  readonly user?: SessionUser | undefined;
  readonly workspaceSlug?: string | undefined;
  readonly workspaceName?: string | undefined;
  readonly organizationId?: string | undefined;
  readonly organizationName?: string | undefined;
}

/** Keeps the session in one file, encrypted with the system keychain. Does not cache it. */
export interface AuthStore {
  readonly path: string;
  /**
   * Returns undefined if the file exists but cannot be read now, for example because the keychain
   * is locked. The user may still be signed in.
   */
  read(): AuthRecord | undefined;
  /**
   * Call before sign-in. Asks the user to unlock the system keychain. Throws an `AuthStoreError` if
   * the session could not be stored afterwards.
   */
  unlock(): void;
  /**
   * Merges the changes into the stored record. Members that are undefined are removed. Throws an
   * `AuthStoreError` instead of storing the session unencrypted.
   */
  write(changes: AuthRecord): AuthRecord;
  clear(): void;
}

export class AuthStoreError extends Error {
  override readonly name = 'AuthStoreError';
  readonly code = 'encryption-unavailable';

  constructor() {
    super(
      'safeStorage encryption is unavailable on this machine; refusing to store the sign-in session',
    );
  }
}

export function createAuthStore(
  userData: string,
  { cipher, log }: { readonly cipher: SecretStore; readonly log: Log },
): AuthStore {
  const path = join(userData, 'auth.json');
  /** Problems that were logged already. They may last, and the file is read for every request. */
  const loggedProblems = new Set<'read' | 'write' | 'migrate'>();

  function logOnce(problem: 'read' | 'write' | 'migrate', line: string): void {
    if (!loggedProblems.has(problem)) log(line);
    loggedProblems.add(problem);
  }

  function read(): AuthRecord | undefined {
    let text: string;
    try {
      text = readFileSync(path, 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return {};
      logOnce('read', `auth.json cannot be read (${errorClassOf(error)})`);
      return undefined;
    }
    const file = parseJsonObject(text);
    if (!file) return {};
    if (file.format !== 'safeStorage' && !('ciphertext' in file)) return readCleartext(file);
    return typeof file.ciphertext === 'string' ? decipher(file.ciphertext) : {};
  }

  function decipher(ciphertext: string): AuthRecord | undefined {
    let text: string;
    try {
      text = cipher.decryptString(Buffer.from(ciphertext, 'base64'));
    } catch (error) {
      const reason = errorClassOf(error);
      const line = `auth.json does not decrypt on this machine (${reason}); treating it as signed out`;
      logOnce('read', line);
      return undefined;
    }
    const record = parseJsonObject(text);
    if (!record) {
      logOnce(
        'read',
        'auth.json decrypted to something that is not JSON; treating it as signed out',
      );
    }
    return parseAuthRecord(record ?? {});
  }

  /** Reads a file of an earlier version, which did not encrypt it, and encrypts it if possible. */
  function readCleartext(file: Readonly<Record<string, unknown>>): AuthRecord {
    const record = parseAuthRecord(file);
    const problem = 'auth.json is still cleartext';
    if (Object.values(record).every((value) => value === undefined)) return record;
    if (!cipher.isEncryptionAvailable()) {
      logOnce('migrate', `${problem}: encryption is unavailable on this machine; will retry`);
      return record;
    }
    try {
      save(record);
      loggedProblems.delete('migrate');
      log('auth.json migrated to encrypted storage');
    } catch (error) {
      logOnce('migrate', `${problem}: migrating it failed (${errorClassOf(error)}); will retry`);
    }
    return record;
  }

  function save(record: AuthRecord): void {
    const ciphertext = Buffer.from(cipher.encryptString(JSON.stringify(record)));
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    setAsideUnless('file', path);
    writeJsonAtomic(path, { format: 'safeStorage', ciphertext: ciphertext.toString('base64') });
  }

  return Object.freeze<AuthStore>({
    path,
    read,
    unlock() {
      if (!cipher.unlock()) throw new AuthStoreError();
    },
    write(changes) {
      if (!cipher.isEncryptionAvailable()) {
        logOnce('write', 'refused to write auth.json: encryption is unavailable on this machine');
        throw new AuthStoreError();
      }
      const record = { ...read(), ...changes };
      save(record);
      loggedProblems.clear();
      return record;
    },
    clear() {
      try {
        rmSync(path, { force: true });
      } catch {
        // If files cannot be deleted here, or another program has this one open, it can still be
        // emptied.
        writeFileSync(path, '');
      }
    },
  });
}

function parseAuthRecord(value: Readonly<Record<string, unknown>>): AuthRecord {
  const { accessTokenExpiresAt } = value;
  return {
    accessToken: nonEmptyText(value.accessToken),
    refreshToken: nonEmptyText(value.refreshToken),
    accessTokenExpiresAt: isFiniteNumber(accessTokenExpiresAt) ? accessTokenExpiresAt : undefined,
    user: parseUser(value.user),
    workspaceSlug: nonEmptyText(value.workspaceSlug),
    workspaceName: nonEmptyText(value.workspaceName),
    organizationId: nonEmptyText(value.organizationId),
    organizationName: nonEmptyText(value.organizationName),
  };
}

function parseUser(value: unknown): SessionUser | undefined {
  const id = isRecord(value) ? nonEmptyText(value.id) : undefined;
  if (!isRecord(value) || !id) return undefined;
  return { id, email: nonEmptyText(value.email), displayName: nonEmptyText(value.displayName) };
}
