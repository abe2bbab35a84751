import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readlinkSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { APP_PARTITION } from '../platform.ts';
import { outerAppId } from './first-window.ts';

const LASTING = 'persist:';

/**
 * The browser names the folder of a partition by a digest, beside the one of the app's own pages. So
 * that a guest's can be found and deleted by name, a link stands there before the browser looks.
 */
export interface PartitionFolders {
  /** Before the partition is used. */
  prepare(partition: string): void;
  /** After that: tells the log of a browser that has other names for its folders. */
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
  // The digest can have a slash in it, and the browser makes a folder in a folder of that.
  const app = createHash('sha256').update(outerAppId()).digest('base64');
  const linksDirectory = join(profileDirectory, 'Default', 'Storage', 'ext', `i${app}`);

  function lay(link: string, folder: string): void {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (readLink(link) === folder) return;
    mkdirSync(linksDirectory, { recursive: true });
    // Those of deleted folders, and of a profile that lay elsewhere.
    for (const name of readdirSync(linksDirectory)) {
      const path = join(linksDirectory, name);
      if (readLink(path) !== undefined && (path === link || !existsSync(path))) unlinkSync(path);
    }
    // On Windows other links need a right that few people have.
    symlinkSync(folder, link, 'junction');
  }

  /** Nothing for a partition that has no folder of its own. */
  function nameOf(partition: string): string | undefined {
    const own = partition.startsWith(LASTING) && partition !== APP_PARTITION;
    return own ? partition.slice(LASTING.length) : undefined;
  }

  return {
    prepare(partition) {
      const name = nameOf(partition);
      if (name === undefined) return;
      const digest = createHash('sha256').update(name).digest('hex').slice(0, 12).toUpperCase();
      try {
        lay(join(linksDirectory, digest), join(partitionsDirectory, name));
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
