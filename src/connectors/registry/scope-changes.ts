import type { ConnectorDescriptor } from './descriptor.ts';

/**
 * Returns the ids of the internal services whose scopes differ from those in the previous list.
 * A service that is new, or listed for another user, has not changed.
 */
export type NoteScopes = (connectors: readonly ConnectorDescriptor[]) => ReadonlySet<string>;

export function createScopeChanges(): NoteScopes {
  let known: ReadonlyMap<string, string> = new Map();

  return (connectors) => {
    const before = known;
    known = new Map(
      connectors.flatMap((connector) =>
        connector.scopes ? [[keyOf(connector), JSON.stringify(connector.scopes)]] : [],
      ),
    );
    const changed = connectors.filter((connector) => {
      const key = keyOf(connector);
      return before.has(key) && known.has(key) && before.get(key) !== known.get(key);
    });
    return new Set(changed.map(({ id }) => id));
  };
}

function keyOf({ id, storageKey }: ConnectorDescriptor): string {
  return `${id}\n${storageKey}`;
}
