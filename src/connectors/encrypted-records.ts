import { join } from 'node:path';
import { isRecord, isText, parseJson } from '../common/records.ts';
import { createStateFile } from '../common/state-file.ts';
import type { SecretStore } from '../platform/index.ts';
import {
  type ConnectorCredentials,
  type PendingTokenRevoke,
  parseCredentials,
  parsePendingTokenRevoke,
} from './credentials.ts';

/**
 * File of records that are encrypted separately. Keeps records that cannot be decrypted at the
 * moment. Each call reads the file again.
 */
export interface EncryptedRecordStore<Entry>
  extends Pick<SecretStore, 'isEncryptionAvailable' | 'unlock'> {
  readonly path: string;
  /** Returns undefined if the record is missing or cannot be read. */
  read(id: string): Entry | undefined;
  /**
   * Returns true if there is certainly no such record. `read` also returns undefined for a record
   * that exists, if the secret store is locked or the file cannot be read.
   */
  isMissing(id: string): boolean;
  /** Throws a `CredentialStoreError` if the record cannot be encrypted, or the file's error. */
  write(id: string, entry: Entry): void;
  /** Deletes records, or the file if none are left, which also works on a full disk. */
  clear(...ids: readonly string[]): void;
  /** Returns the ids of all records, including those that cannot be decrypted. */
  keys(): readonly string[];
  /** Returns false if the file is damaged or cannot be read. */
  isReadable(): boolean;
}

/** Credentials by the connector's storage key. */
export type CredentialStore = EncryptedRecordStore<ConnectorCredentials>;
/** Pending revocations by a random id. */
export type PendingTokenRevokeStore = EncryptedRecordStore<PendingTokenRevoke>;

/** Name of the system's secret store in log lines. */
export const SECRET_STORE_NAME = 'safeStorage';
const UNAVAILABLE = `${SECRET_STORE_NAME} encryption is unavailable on this machine`;

export class CredentialStoreError extends Error {
  override readonly name = 'CredentialStoreError';
  readonly code = 'encryption-unavailable';
}

export function isEncryptionUnavailableError(error: unknown): error is CredentialStoreError {
  return error instanceof CredentialStoreError;
}

export function createCredentialStore(userData: string, cipher: SecretStore): CredentialStore {
  return createEncryptedRecordStore({
    path: join(userData, 'connector-credentials.json'),
    parse: parseCredentials,
    refusal: `${UNAVAILABLE}; refusing to store connector credentials`,
    cipher,
  });
}

export function createPendingTokenRevokeStore(
  userData: string,
  cipher: SecretStore,
): PendingTokenRevokeStore {
  return createEncryptedRecordStore({
    path: join(userData, 'connector-pending-token-revokes.json'),
    parse: parsePendingTokenRevoke,
    refusal: `${UNAVAILABLE}; refusing to store a pending connector revoke`,
    cipher,
  });
}

interface EncryptedRecordStoreOptions<Entry> {
  readonly path: string;
  readonly parse: (value: unknown) => Entry | undefined;
  /** Error message for a record that cannot be encrypted. */
  readonly refusal: string;
  readonly cipher: SecretStore;
}

function createEncryptedRecordStore<Entry>(
  options: EncryptedRecordStoreOptions<Entry>,
): EncryptedRecordStore<Entry> {
  const { path, parse, refusal, cipher } = options;
  /** The encrypted records in base64, by id. */
  const file = createStateFile<ReadonlyMap<string, string>>({
    path,
    empty: new Map(),
    parse: (value) =>
      isRecord(value)
        ? new Map(
            Object.entries(value).filter((entry): entry is [string, string] => isText(entry[1])),
          )
        : undefined,
    format: (records) => (records.size > 0 ? Object.fromEntries(records) : undefined),
  });

  return Object.freeze<EncryptedRecordStore<Entry>>({
    path,
    isEncryptionAvailable: cipher.isEncryptionAvailable,
    unlock: cipher.unlock,
    read(id) {
      const encrypted = file.read()?.get(id);
      if (encrypted === undefined) return undefined;
      try {
        return parse(parseJson(cipher.decryptString(Buffer.from(encrypted, 'base64')))?.value);
      } catch {
        return undefined;
      }
    },
    isMissing(id) {
      const records = file.read();
      return records !== undefined && !records.has(id);
    },
    write(id, entry) {
      if (!cipher.isEncryptionAvailable()) throw new CredentialStoreError(refusal);
      const encrypted = Buffer.from(cipher.encryptString(JSON.stringify(entry))).toString('base64');
      file.change((records) => new Map(records).set(id, encrypted));
    },
    clear(...ids) {
      file.change((records) => {
        const others = new Map([...records].filter(([id]) => !ids.includes(id)));
        return others.size < records.size ? others : undefined;
      });
    },
    keys: () => [...(file.read()?.keys() ?? [])],
    isReadable: () => file.read() !== undefined,
  });
}
