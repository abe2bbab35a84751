import type { ConnectorListEntry } from '../page-api.ts';
import type { ConnectorEntry, ConnectorHistory } from './active-connectors.ts';

export interface ListEntryContext {
  readonly history: ConnectorHistory;
  readonly bridgeHealthWarning: boolean;
  readonly isRevokePending: (storageKey: string) => boolean;
  readonly preferenceNotSaved: ConnectorListEntry['preferenceNotSaved'] | undefined;
}

export function connectorListEntry(
  { connector, controller }: ConnectorEntry,
  context: ListEntryContext,
): ConnectorListEntry {
  const { id, name, description, kind, personal, storageKey } = connector;
  const { status } = controller;
  const { lastError, connectFailure } = context.history;
  const { preferenceNotSaved } = context;
  // A pending revocation belongs to an earlier grant, which no longer matters.
  const inUse = status.kind === 'connected' || status.kind === 'connecting';
  return {
    id,
    ...(personal && { personal }),
    name,
    ...(description && { description }),
    serviceKind: kind,
    status: status.kind,
    tools:
      status.kind === 'connected'
        ? controller.tools.map((tool) => ({
            name: tool.name,
            ...(tool.description && { description: tool.description }),
          }))
        : [],
    capabilities: [],
    ...(lastError && { lastError: lastError.message, lastErrorAt: lastError.at }),
    ...(connectFailure && status.kind === 'not_connected' && { connectFailure }),
    bridgeHealthWarning: context.bridgeHealthWarning,
    ...(status.kind === 'connecting' && status.inBrowser && { signInInBrowser: true }),
    ...(!inUse && context.isRevokePending(storageKey) && { serverRevokePending: true }),
    ...(preferenceNotSaved && { preferenceNotSaved }),
  };
}
