import { isRecord, isText } from '../common/records.ts';
import { createStateFile } from '../common/state-file.ts';
import type { SecretStore } from '../platform/index.ts';

/** Stores the App Secrets of Feishu bots, for all users who have signed in on this computer. */
export interface FeishuCredentialStore {
  /**
   * Returns undefined if there is no secret or it cannot be decrypted. Throws if the file cannot be
   * read.
   */
  read(appId: string): string | undefined;
  /** Returns false, and stores nothing, if encryption is not available. */
  write(appId: string, appSecret: string): boolean;
  delete(appId: string): void;
}

/** Encrypted secrets in Base64, by App ID. */
type EncryptedSecrets = ReadonlyMap<string, string>;

export function createFeishuCredentialStore(
  path: string,
  cipher: Omit<SecretStore, 'unlock'>,
): FeishuCredentialStore {
  const file = createStateFile<EncryptedSecrets>({
    path,
    empty: new Map(),
    parse(value) {
      if (!isRecord(value)) return undefined;
      const entries = Object.entries(value);
      return new Map(entries.filter((entry): entry is [string, string] => isText(entry[1])));
    },
    format: (secrets) => Object.fromEntries(secrets),
  });

  function readEncrypted(appId: string): string | undefined {
    // Unlike `read`, `change` throws if the file exists but cannot be read.
    const found: { secret?: string | undefined } = {};
    file.change((secrets) => {
      found.secret = secrets.get(appId);
      return undefined;
    });
    return found.secret;
  }

  return Object.freeze<FeishuCredentialStore>({
    read(appId) {
      const encrypted = readEncrypted(appId);
      if (encrypted === undefined) return undefined;
      try {
        return cipher.decryptString(Buffer.from(encrypted, 'base64')) || undefined;
      } catch {
        return undefined;
      }
    },
    write(appId, appSecret) {
      if (!cipher.isEncryptionAvailable()) return false;
      const encrypted = Buffer.from(cipher.encryptString(appSecret)).toString('base64');
      file.change((secrets) => new Map(secrets).set(appId, encrypted));
      return true;
    },
    delete: (appId) =>
      file.change((secrets) =>
        secrets.has(appId) ? new Map([...secrets].filter(([other]) => other !== appId)) : undefined,
      ),
  });
}
