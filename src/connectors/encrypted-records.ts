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
 * A file of records, each enciphered by itself. Records that this computer cannot decipher now stay in
 * it. Every call reads it afresh.
 */
export interface EncryptedRecordStore<Entry>
  extends Pick<SecretStore, 'isEncryptionAvailable' | 'unlock'> {
  readonly path: string;
  /** Nothing for a record that is missing, and for one that cannot be read now. */
  read(id: string): Entry | undefined;
  /**
   * Whether there surely is no such record. After `read` found none, this tells one that was removed
   * from one that cannot be read now, because the secret store is locked or the file out of reach.
   */
  isMissing(id: string): boolean;
  /** Throws a `CredentialStoreError` rather than store anything in the clear, or the file's error. */
  write(id: string, entry: Entry): void;
  /** Throws the file's error. The last records go with their file, also when the disk is full. */
  clear(...ids: readonly string[]): void;
  /** Of all records in the file, also of those that cannot be deciphered. */
  keys(): readonly string[];
  /** False for a file that is out of reach or damaged, whose records nobody can list. */
  isReadable(): boolean;
}

/** By storage key. */
export type CredentialStore = EncryptedRecordStore<ConnectorCredentials>;
/** By an id made for each request. */
export type PendingTokenRevokeStore = EncryptedRecordStore<PendingTokenRevoke>;

/** What log lines call the system's secret store. */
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
  /** The message of the error for a record that cannot be enciphered. */
  readonly refusal: string;
  readonly cipher: SecretStore;
}

function createEncryptedRecordStore<Entry>(
  options: EncryptedRecordStoreOptions<Entry>,
): EncryptedRecordStore<Entry> {
  const { path, parse, refusal, cipher } = options;
  /** From each record's id to its enciphered bytes in base64. */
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
      const sealed = file.read()?.get(id);
      if (sealed === undefined) return undefined;
      try {
        return parse(parseJson(cipher.decryptString(Buffer.from(sealed, 'base64')))?.value);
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
      const sealed = Buffer.from(cipher.encryptString(JSON.stringify(entry))).toString('base64');
      file.change((records) => new Map(records).set(id, sealed));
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
