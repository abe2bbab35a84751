import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeTextAtomic } from '../../common/atomic-files.ts';
import { describeError } from '../../common/errors.ts';
import { readIfPresent } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { isRecord, isText } from '../../common/records.ts';
import { checkWorkspaceAssistant, type WorkspaceAssistant } from './records.ts';
import type { OnSkippedEntry } from './server-list.ts';

/**
 * The last list from the server, with its owner. The harness reads this file, so its format is
 * fixed.
 */
export interface WorkspaceAssistantsCache {
  readonly version: typeof CACHE_VERSION;
  readonly userId: string;
  readonly organizationId?: string;
  readonly slug: string;
  /** In milliseconds since 1970. */
  readonly fetchedAt: number;
  readonly assistants: readonly WorkspaceAssistant[];
  /** True if the user may upload assistants to the workspace. */
  readonly canUpload?: true;
}

export type WorkspaceAssistantsRead =
  | { readonly kind: 'absent' }
  | { readonly kind: 'unreadable'; readonly message: string }
  | { readonly kind: 'present'; readonly cache: WorkspaceAssistantsCache };

export interface WorkspaceAssistantsFile {
  /** Reads the file at each call. Never rejects. */
  read(): Promise<WorkspaceAssistantsRead>;
  /** Synchronous, so that the user cannot change between the check of the owner and the write. */
  write(cache: WorkspaceAssistantsCache): void;
  remove(): void;
}

export const CACHE_VERSION = 1;
const WORKSPACE_ASSISTANTS_FILE = 'workspace-assistants.json';

export function createWorkspaceAssistantsFile(
  directory: string,
  logger: Log,
): WorkspaceAssistantsFile {
  const path = join(directory, WORKSPACE_ASSISTANTS_FILE);
  /** The file is read often, but each invalid entry is logged only once. */
  const logged = new Set<string>();

  function logSkipped(index: number, reason: string): void {
    const line = `workspace assistants: skipped cached entry ${index} (${reason})`;
    if (!logged.has(line)) logger(line);
    logged.add(line);
  }

  return Object.freeze<WorkspaceAssistantsFile>({
    async read() {
      let text: string | undefined;
      try {
        text = await readIfPresent(path);
      } catch (error) {
        const message = `could not read the cache (${describeError(error)})`;
        logger(`workspace assistants: ${message}; the list is unknown until it can be`);
        return { kind: 'unreadable', message };
      }
      if (text === undefined) return { kind: 'absent' };
      try {
        const cache = parseWorkspaceAssistantsCache(JSON.parse(text), logSkipped);
        if (cache) return { kind: 'present', cache };
        return { kind: 'unreadable', message: 'the cache is not one this version reads' };
      } catch (error) {
        return { kind: 'unreadable', message: `the cache is not JSON (${describeError(error)})` };
      }
    },
    write: (cache) => writeTextAtomic(path, `${JSON.stringify(cache)}\n`),
    remove: () => rmSync(path, { force: true }),
  });
}

function parseWorkspaceAssistantsCache(
  value: unknown,
  onSkipped: OnSkippedEntry,
): WorkspaceAssistantsCache | undefined {
  if (!isRecord(value) || value.version !== CACHE_VERSION) return undefined;
  const { version, userId, organizationId, slug, fetchedAt, canUpload } = value;
  if (!isText(userId) || !isText(slug) || !Array.isArray(value.assistants)) return undefined;
  if (typeof fetchedAt !== 'number' || !Number.isSafeInteger(fetchedAt)) return undefined;
  if (organizationId !== undefined && !isText(organizationId)) return undefined;
  const assistants: WorkspaceAssistant[] = [];
  for (const [index, entry] of value.assistants.entries()) {
    const assistant = checkWorkspaceAssistant(entry);
    if (isText(assistant)) onSkipped(index, `invalid ${assistant}`);
    else assistants.push(assistant);
  }
  return {
    version,
    userId,
    ...(organizationId !== undefined && { organizationId }),
    slug,
    fetchedAt,
    assistants,
    ...(canUpload === true && { canUpload }),
  };
}
