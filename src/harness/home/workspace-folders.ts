import { readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isRecord, isText, parseJsonObject } from '../../common/records.ts';

/** The folder of one of the harness's workspaces; null when it has none that is registered. */
export type ResolveWorkspace = (workspaceId: string) => Promise<string | null>;

/** Reads the registry anew at each question: the harness changes it while it runs. */
export function createHarnessWorkspaceResolver(ravkHome: string): ResolveWorkspace {
  const registry = join(ravkHome, 'storages', 'workspace.json');
  return async (workspaceId) => {
    const text = await readFile(registry, 'utf8').catch(() => '');
    const { unit, tables } = parseJsonObject(text) ?? {};
    const workspaces = isRecord(tables) ? tables.workspaces : undefined;
    if (!isRecord(unit) || unit.name !== 'workspace' || !isRecord(workspaces)) return null;
    const workspace = Object.hasOwn(workspaces, workspaceId) ? workspaces[workspaceId] : undefined;
    const path = isRecord(workspace) ? workspace.path : undefined;
    return isText(path) && isAbsolute(path) ? path : null;
  };
}
