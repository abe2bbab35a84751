import { isText } from '../common/records.ts';
import { createStateFile } from '../common/state-file.ts';

/** A file that lists connectors by their storage keys, sorted. */
export interface StoredKeys {
  readonly path: string;
  /** Nothing for a file that cannot be read now, or is damaged. */
  read(): ReadonlySet<string> | undefined;
  /** Throws when it cannot be written. */
  add(key: string): void;
  /** The same. */
  remove(key: string): void;
}

export function createStoredKeys(path: string): StoredKeys {
  const file = createStateFile<ReadonlySet<string>>({
    path,
    empty: new Set(),
    parse: (value) => (Array.isArray(value) ? new Set(value.filter(isText)) : undefined),
    format: (keys) => [...keys].sort(),
  });
  return Object.freeze<StoredKeys>({
    path,
    read: file.read,
    add: (key) => file.change((keys) => (keys.has(key) ? undefined : new Set([...keys, key]))),
    remove: (key) =>
      file.change((keys) =>
        keys.has(key) ? new Set([...keys].filter((entry) => entry !== key)) : undefined,
      ),
  });
}
