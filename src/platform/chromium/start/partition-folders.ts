import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readlinkSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describeError } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { APP_PARTITION } from '../../platform.ts';
import { outerAppId } from './first-window.ts';

/** Partitions without this prefix exist only in memory. */
const PERSISTENT = 'persist:';

/**
 * Gives the data of each guest partition a folder with a readable name, so that it can be found and
 * deleted. The browser names the folder by a hash, so a link with that name leads to the readable
 * one.
 */
export interface PartitionFolders {
  /** Call before the partition is used. */
  prepare(partition: string): void;
  /** Call after the partition was used. Logs a warning if the browser has used another folder. */
  check(partition: string): void;
}

export function createPartitionFolders({
  profileDirectory,
  partitionsDirectory,
  log,
}: {
  readonly profileDirectory: string;
  readonly partitionsDirectory: string;
  readonly log: Log;
}): PartitionFolders {
  // The hash can contain a slash. The browser then creates two nested folders, and so does this
  // path.
  const app = createHash('sha256').update(outerAppId()).digest('base64');
  const linksDirectory = join(profileDirectory, 'Default', 'Storage', 'ext', `i${app}`);

  function createLink(link: string, folder: string): void {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (readLink(link) === folder) return;
    mkdirSync(linksDirectory, { recursive: true });
    // Removes links to deleted folders, and those of a profile that was moved.
    for (const name of readdirSync(linksDirectory)) {
      const path = join(linksDirectory, name);
      if (readLink(path) !== undefined && (path === link || !existsSync(path))) unlinkSync(path);
    }
    // On Windows, other types of links need administrator rights.
    symlinkSync(folder, link, 'junction');
  }

  /** Returns the name of the folder, or undefined for a partition without one. */
  function nameOf(partition: string): string | undefined {
    const hasFolder = partition.startsWith(PERSISTENT) && partition !== APP_PARTITION;
    return hasFolder ? partition.slice(PERSISTENT.length) : undefined;
  }

  return {
    prepare(partition) {
      const name = nameOf(partition);
      if (name === undefined) return;
      const digest = createHash('sha256').update(name).digest('hex').slice(0, 12).toUpperCase();
      try {
        createLink(join(linksDirectory, digest), join(partitionsDirectory, name));
      } catch (error) {
        log(`[platform] a partition has no folder of its own: ${describeError(error)}`);
      }
    },
    check(partition) {
      const name = nameOf(partition);
      const folder = name && join(partitionsDirectory, name);
      if (!folder || !existsSync(folder) || readdirSync(folder).length > 0) return;
      log('[platform] a partition is not stored in the folder that is deleted with it');
    },
  };
}

function readLink(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}
