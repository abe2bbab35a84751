import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { renameWithRetry } from '../../common/atomic-files.ts';
import { FREE_SPACE_MARGIN_BYTES, freeBytesAt } from '../../common/disk-space.ts';
import { removeTree } from '../../common/files.ts';
import type { DownloadReport, UpdateRelease } from '../platform.ts';
import { fileNameOf } from './feed.ts';

type ReleaseFile = UpdateRelease['file'];

/** Every report is sent to all windows, so it must not be too frequent. */
const REPORT_INTERVAL_MS = 250;

/**
 * Downloads a release's file into a folder that contains nothing else, and returns its path. Reuses
 * a complete earlier download and deletes all other files.
 */
export async function downloadFile(
  file: ReleaseFile,
  options: {
    readonly directory: string;
    readonly request: (address: string, signal: AbortSignal) => Promise<Response>;
    readonly signal: AbortSignal;
    readonly onProgress: (report: DownloadReport) => void;
  },
): Promise<string> {
  const { directory, signal } = options;
  const name = fileNameOf(file.address);
  const path = join(directory, name);
  const isComplete = await matchesReleaseFile(file, path, signal);
  for (const entry of await readdir(directory)) {
    if (!isComplete || entry !== name) await removeTree(join(directory, entry));
  }
  if (isComplete) return path;
  // A full disk would harm the user more than an old version.
  if ((await freeBytesAt(directory)) < file.size + FREE_SPACE_MARGIN_BYTES) {
    throw new Error('The disk has too little room for the download');
  }

  const response = await options.request(file.address, signal);
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw new Error(`The download site responded with status ${response.status}`);
  }
  const partialPath = `${path}.${process.hrtime.bigint()}.part`;
  const hash = createHash('sha512');
  const report = throttleReports(file.size, options.onProgress);
  try {
    await pipeline(
      response.body,
      async function* (source: AsyncIterable<Uint8Array>) {
        let transferred = 0;
        for await (const chunk of source) {
          transferred += chunk.length;
          if (transferred > file.size) throw new Error('The download is longer than its feed says');
          hash.update(chunk);
          yield chunk;
          report(transferred);
        }
      },
      createWriteStream(partialPath, { flags: 'wx' }),
      { signal },
    );
    const { size } = await stat(partialPath);
    if (size !== file.size || hash.digest('base64') !== file.sha512) {
      throw new Error('The download is not the file that its feed names');
    }
    await renameWithRetry(partialPath, path);
    return path;
  } catch (error) {
    await removeTree(partialPath);
    throw error;
  }
}

/**
 * Returns whether the path contains the release's file. Does not follow links, whose target could
 * change after this check.
 */
export async function matchesReleaseFile(
  file: ReleaseFile,
  path: string,
  signal: AbortSignal,
): Promise<boolean> {
  const found = await lstat(path).catch(() => undefined);
  if (!found?.isFile() || found.size !== file.size) return false;
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path, { signal })) hash.update(chunk);
  return hash.digest('base64') === file.sha512;
}

function throttleReports(size: number, onProgress: (report: DownloadReport) => void) {
  let last = { at: performance.now(), transferred: 0 };
  return (transferred: number): void => {
    const now = performance.now();
    const elapsed = now - last.at;
    if (elapsed < REPORT_INTERVAL_MS) return;
    const bytesPerSecond = ((transferred - last.transferred) * 1000) / elapsed;
    last = { at: now, transferred };
    onProgress({ percent: (transferred * 100) / size, transferred, bytesPerSecond });
  };
}
