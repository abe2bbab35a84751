import type { ConnectorDescriptor } from './descriptor.ts';

/** Notices which of the workspace's own services have other scopes than before. */
export interface ScopeChanges {
  /** Begins with a new list, in which nothing has changed yet. */
  reset(connectors: readonly ConnectorDescriptor[]): void;
  /** The ids of those that have changed since the last list. One that is new, or another person's, has not. */
  note(connectors: readonly ConnectorDescriptor[]): ReadonlySet<string>;
}

export function createScopeChanges(): ScopeChanges {
  /** By storage key. */
  let known: ReadonlyMap<string, string> = new Map();

  function reset(connectors: readonly ConnectorDescriptor[]): void {
    known = new Map(
      connectors.flatMap(({ id, storageKey, scopes }) =>
        scopes ? [[`${id}\n${storageKey}`, JSON.stringify(scopes)]] : [],
      ),
    );
  }

  return Object.freeze<ScopeChanges>({
    reset,
    note(connectors) {
      const before = known;
      reset(connectors);
      const changed = connectors.filter(({ id, storageKey }) => {
        const key = `${id}\n${storageKey}`;
        return before.has(key) && known.has(key) && before.get(key) !== known.get(key);
      });
      return new Set(changed.map(({ id }) => id));
    },
  });
}
