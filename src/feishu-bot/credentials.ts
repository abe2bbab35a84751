import { isRecord, isText } from '../common/records.ts';
import { createStateFile } from '../common/state-file.ts';
import type { SecretStore } from '../platform/index.ts';

/** The App Secrets of Feishu bots, by App ID: those of everybody who has signed in on this computer. */
export interface FeishuCredentialStore {
  /** Nothing for one that is not there, or cannot be deciphered any more. Throws when nobody can tell. */
  read(appId: string): string | undefined;
  /** False when this computer cannot encipher it; then nothing is stored. */
  write(appId: string, appSecret: string): boolean;
  delete(appId: string): void;
}

/** Enciphered, in Base64. */
type Container = ReadonlyMap<string, string>;

export function createFeishuCredentialStore(
  path: string,
  cipher: Omit<SecretStore, 'unlock'>,
): FeishuCredentialStore {
  const file = createStateFile<Container>({
    path,
    empty: new Map(),
    parse(value) {
      if (!isRecord(value)) return undefined;
      const entries = Object.entries(value);
      return new Map(entries.filter((entry): entry is [string, string] => isText(entry[1])));
    },
    format: (container) => Object.fromEntries(container),
  });

  /** Unlike a plain read of the file, this throws when it is there but out of reach. */
  function stored(appId: string): string | undefined {
    const found: { secret?: string | undefined } = {};
    file.change((container) => {
      found.secret = container.get(appId);
      return undefined;
    });
    return found.secret;
  }

  return Object.freeze<FeishuCredentialStore>({
    read(appId) {
      const sealed = stored(appId);
      if (sealed === undefined) return undefined;
      try {
        return cipher.decryptString(Buffer.from(sealed, 'base64')) || undefined;
      } catch {
        return undefined;
      }
    },
    write(appId, appSecret) {
      if (!cipher.isEncryptionAvailable()) return false;
      const sealed = Buffer.from(cipher.encryptString(appSecret)).toString('base64');
      file.change((container) => new Map(container).set(appId, sealed));
      return true;
    },
    delete: (appId) =>
      file.change((container) =>
        container.has(appId)
          ? new Map([...container].filter(([other]) => other !== appId))
          : undefined,
      ),
  });
}
