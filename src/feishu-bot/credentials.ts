import { join } from 'node:path';
import { isRecord, isText } from '../common/records.ts';
import { createStateFile } from '../common/state-file.ts';
import type { SecretStore } from '../platform/index.ts';

/**
 * Stores the App Secrets of Feishu bots, for all users who have signed in on this computer. A
 * secret belongs to the user who has saved it last. For all others, there is none: otherwise, the
 * next user's agent would answer the former user's colleagues.
 */
export interface FeishuCredentialStore {
  /**
   * Returns undefined if the user has no secret for this bot, or if it cannot be decrypted. Throws
   * if the files cannot be read.
   */
  read(appId: string, userId: string): string | undefined;
  /** Returns false, and stores nothing, if encryption is not available. */
  write(appId: string, appSecret: string, userId: string): boolean;
  /** Does nothing if the secret belongs to another user. Null deletes that of any user. */
  delete(appId: string, userId: string | null): void;
}

export function createFeishuCredentialStore(
  /** Folder with the app's data. */
  userData: string,
  cipher: Omit<SecretStore, 'unlock'>,
): FeishuCredentialStore {
  /** Encrypted secrets in Base64. */
  const secrets = createAppFile(join(userData, 'feishu-bot-credentials.json'));
  /** User ids. Secrets of earlier versions have no owner yet. */
  const owners = createAppFile(join(userData, 'feishu-bot-credential-owners.json'));

  return Object.freeze<FeishuCredentialStore>({
    read(appId, userId) {
      const encrypted = secrets.get(appId);
      if (encrypted === undefined) return undefined;
      const owner = owners.get(appId);
      if (owner === undefined) owners.set(appId, userId);
      else if (owner !== userId) return undefined;
      try {
        return cipher.decryptString(Buffer.from(encrypted, 'base64')) || undefined;
      } catch {
        return undefined;
      }
    },
    write(appId, appSecret, userId) {
      if (!cipher.isEncryptionAvailable()) return false;
      const encrypted = Buffer.from(cipher.encryptString(appSecret)).toString('base64');
      // If a later step fails, nobody must own the secret of another user.
      if (owners.get(appId) !== userId) secrets.delete(appId);
      owners.set(appId, userId);
      secrets.set(appId, encrypted);
      return true;
    },
    delete(appId, userId) {
      const owner = owners.get(appId);
      if (userId !== null && owner !== undefined && owner !== userId) return;
      secrets.delete(appId);
      owners.delete(appId);
    },
  });
}

/** Opens a file with one text for each App ID. All operations throw if it cannot be read. */
function createAppFile(path: string) {
  const file = createStateFile<ReadonlyMap<string, string>>({
    path,
    empty: new Map(),
    parse(value) {
      if (!isRecord(value)) return undefined;
      const entries = Object.entries(value);
      return new Map(entries.filter((entry): entry is [string, string] => isText(entry[1])));
    },
    format: (texts) => Object.fromEntries(texts),
  });
  return {
    get(appId: string): string | undefined {
      // Unlike `read`, `change` throws if the file exists but cannot be read.
      const found: { text?: string | undefined } = {};
      file.change((texts) => {
        found.text = texts.get(appId);
        return undefined;
      });
      return found.text;
    },
    set: (appId: string, text: string) => file.change((texts) => new Map(texts).set(appId, text)),
    delete: (appId: string) =>
      file.change((texts) =>
        texts.has(appId) ? new Map([...texts].filter(([other]) => other !== appId)) : undefined,
      ),
  };
}
