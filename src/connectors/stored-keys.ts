import { isText } from '../common/records.ts';
import { createStateFile } from '../common/state-file.ts';

/** File with a sorted list of connectors' storage keys. */
export interface StoredKeys {
  readonly path: string;
  /** Returns undefined if the file is damaged or cannot be read. */
  read(): ReadonlySet<string> | undefined;
  /** Throws if the file cannot be written. */
  add(key: string): void;
  /** Throws if the file cannot be written. */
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
