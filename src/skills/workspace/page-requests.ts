import { lstat, realpath } from 'node:fs/promises';
import { dirname, extname } from 'node:path';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isRecord, isText } from '../../common/records.ts';
import type { Platform } from '../../platform/index.ts';
import { currentWorkspaceRequests } from './page-api.ts';
import {
  CURRENT_WORKSPACE_LIMITS,
  type CurrentWorkspaceResult,
  type CurrentWorkspaceView,
  type RevealResult,
} from './records.ts';
import { readCurrentWorkspace } from './view.ts';

export interface CurrentWorkspaceOptions {
  readonly requests: PageRequestRegistry;
  readonly platform: Pick<Platform, 'presentedSystem' | 'openPath' | 'revealPath'>;
  /** Returns the folder of a workspace of the harness, or null if there is none. */
  readonly resolveWorkspace: (workspaceId: string) => Promise<string | null>;
  readonly log: Log;
}

/** Registers the page requests that show which files the agent reads in the open workspace. */
export function registerCurrentWorkspaceIpcHandlers(options: CurrentWorkspaceOptions): void {
  const { requests, platform, resolveWorkspace } = options;
  const log: Log = (line) => options.log(`[current-workspace] ${line}`);

  async function view(workspaceId: string): Promise<CurrentWorkspaceResult> {
    let folder: string | null;
    try {
      folder = await resolveWorkspace(workspaceId);
    } catch (error) {
      log(`workspace lookup failed: error=${nameOf(error)}`);
      return { ok: false, code: 'unavailable' };
    }
    if (folder === null) return { ok: false, code: 'workspace-not-found' };
    try {
      return { ok: true, value: await readCurrentWorkspace(folder, log) };
    } catch (error) {
      log(`read failed: error=${nameOf(error)}`);
      return { ok: false, code: 'unavailable' };
    }
  }

  async function reveal(workspaceId: string, path: string): Promise<RevealResult> {
    const shown = await view(workspaceId);
    if (!shown.ok) return shown;
    if (!listedPaths(shown.value).includes(path)) return { ok: false, code: 'not-listed' };
    const exists = await lstat(path).then(
      () => true,
      () => false,
    );
    const problem = exists
      ? await platform.revealPath(path)
      : await openFolder(dirname(path)).catch(describeError);
    if (problem === '') return { ok: true };
    log(`could not open the folder: ${problem}`);
    return { ok: false, code: 'unavailable' };
  }

  /** On macOS, a folder with an extension may be an app, which would start. */
  async function openFolder(path: string): Promise<string> {
    const folder = await realpath(path);
    const mayRun = platform.presentedSystem === 'darwin' && extname(folder) !== '';
    return mayRun ? platform.revealPath(folder) : platform.openPath(folder);
  }

  requests.handle(currentWorkspaceRequests.read, async ([value]) => {
    const workspaceId = workspaceIdOf(value);
    return workspaceId === undefined ? { ok: false, code: 'invalid-request' } : view(workspaceId);
  });
  requests.handle(currentWorkspaceRequests.reveal, async ([value]) => {
    const workspaceId = workspaceIdOf(value);
    const path = pathOf(value);
    return workspaceId === undefined || path === undefined
      ? { ok: false, code: 'invalid-request' }
      : reveal(workspaceId, path);
  });
}

function listedPaths({ agents, skills, prompt, customers }: CurrentWorkspaceView) {
  const files = [...agents, ...skills, ...(prompt ? [prompt] : []), ...customers];
  return files.map(({ path }) => path);
}

function workspaceIdOf(value: unknown): string | undefined {
  const id = isRecord(value) ? value.workspaceId : undefined;
  const { idLength } = CURRENT_WORKSPACE_LIMITS;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no id has control characters.
  return isText(id) && /^[^\0-\x1f]+$/.test(id) && id.length <= idLength ? id : undefined;
}

function pathOf(value: unknown): string | undefined {
  const path = isRecord(value) ? value.path : undefined;
  const isPath = isText(path) && path !== '' && !path.includes('\0');
  return isPath && path.length <= CURRENT_WORKSPACE_LIMITS.pathLength ? path : undefined;
}

/** Leaves out the message of an error, because it may contain text from the files. */
function nameOf(error: unknown): string {
  return error instanceof Error ? error.name : typeof error;
}
