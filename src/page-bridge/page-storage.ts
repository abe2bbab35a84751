import type { PageChannel } from '../common/page-channel.ts';
import {
  type DesktopStorageAction,
  desktopRequests,
  type StorageEntry,
} from '../shell/page-api.ts';

/**
 * Replaces the page's local storage with entries that the app keeps. The browser has a separate
 * storage for each origin, and the port of the harness's page can change. Session storage is not
 * affected.
 */
export function setupDesktopStoragePersistence(initialData: unknown, channel: PageChannel): void {
  const loaded = isEntryList(initialData);
  if (!loaded) console.warn('[desktop-storage] Failed to load initial storage sync:', initialData);
  const entries = new Map(loaded ? initialData : []);
  const report = (change: DesktopStorageAction) =>
    void channel.request(desktopRequests.changeStorage, change).catch(() => {});
  try {
    replaceLocalStorage(entries, createOperations(entries, report));
  } catch (error) {
    console.error('[desktop-storage] Injected persistence setup failed:', error);
  }
}

function isEntryList(value: unknown): value is readonly StorageEntry[] {
  return Array.isArray(value);
}

type Method = (...values: never[]) => unknown;
type Operations = ReturnType<typeof createOperations>;

function createOperations(
  entries: Map<string, string>,
  report: (change: DesktopStorageAction) => void,
) {
  return {
    key: (index: number) => [...entries.keys()][index] ?? null,
    getItem: (key: unknown) => entries.get(String(key)) ?? null,
    setItem(key: unknown, value: unknown) {
      const change = { type: 'set', key: String(key), val: String(value) } as const;
      entries.set(change.key, change.val);
      report(change);
    },
    removeItem(key: unknown) {
      if (entries.delete(String(key))) report({ type: 'remove', key: String(key) });
    },
    clear() {
      if (entries.size === 0) return;
      entries.clear();
      report({ type: 'clear' });
    },
  };
}

/**
 * Replaces the methods of `Storage.prototype`, too, because pages and libraries call them directly.
 * They check whether they are called for the local storage.
 */
function replaceLocalStorage(entries: Map<string, string>, operations: Operations): void {
  const original = window.localStorage;
  const replacement = new Proxy<object>(
    Object.create(Storage.prototype),
    namedAccess(entries, operations),
  );
  const divert = (own: Method, browsers = own): Method =>
    function (this: unknown, ...values) {
      const local = this === replacement || this === original;
      return Reflect.apply(local ? own : browsers, this, values);
    };
  const members = Object.getOwnPropertyDescriptors(Storage.prototype);
  for (const [name, own] of Object.entries(operations)) {
    const member = members[name as keyof Operations];
    const value = divert(own, member.value);
    Object.defineProperty(Storage.prototype, name, { ...member, value });
  }
  const length = divert(() => entries.size, members.length.get);
  Object.defineProperty(Storage.prototype, 'length', { ...members.length, get: length });
  Object.defineProperty(window, 'localStorage', {
    configurable: true,
    enumerable: true,
    get: () => replacement,
  });
}

/** Supports access by property, such as `localStorage.name`. */
function namedAccess(entries: Map<string, string>, operations: Operations): ProxyHandler<object> {
  /** Returns undefined for the storage's own members, which cannot be entries. */
  const entryName = (storage: object, name: string | symbol) =>
    typeof name === 'symbol' || name in storage ? undefined : name;
  return {
    get(storage, name, receiver) {
      const entry = entryName(storage, name);
      return entry === undefined ? Reflect.get(storage, name, receiver) : operations.getItem(entry);
    },
    set(storage, name, value) {
      const entry = entryName(storage, name);
      if (entry === undefined) return Reflect.set(storage, name, value);
      operations.setItem(entry, value);
      return true;
    },
    deleteProperty(storage, name) {
      const entry = entryName(storage, name);
      if (entry === undefined) return Reflect.deleteProperty(storage, name);
      operations.removeItem(entry);
      return true;
    },
    has: (storage, name) => name in storage || entries.has(String(name)),
    ownKeys: (storage) => [...new Set([...entries.keys(), ...Reflect.ownKeys(storage)])],
    getOwnPropertyDescriptor(storage, name) {
      const value = typeof name === 'string' ? entries.get(name) : undefined;
      return value === undefined
        ? Reflect.getOwnPropertyDescriptor(storage, name)
        : { value, writable: true, enumerable: true, configurable: true };
    },
  };
}
