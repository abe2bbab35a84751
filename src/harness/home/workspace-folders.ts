import { readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isRecord, isText, parseJsonObject } from '../../common/records.ts';

/** Resolves to the folder of one of the harness's workspaces, or to null if it is unknown. */
export type ResolveWorkspace = (workspaceId: string) => Promise<string | null>;

/** Reads the registry at each call, because the harness changes it while it runs. */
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
