// A new version's way to the disk, checked as it comes, against the same bytes written unchecked.
import { createHash, randomBytes } from 'node:crypto';
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { listen } from '../peers/common/listen.ts';
import { createNetworkFetch } from '../src/platform/desktop/network-fetch.ts';
import { downloadFile } from '../src/platform/updater/download.ts';
import { median, say } from './say.ts';

const PIECE = randomBytes(1024 * 1024);
const PIECES = 200;

export async function measureUpdates(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-updates-'));
  const hash = createHash('sha512');
  for (let count = 0; count < PIECES; count += 1) hash.update(PIECE);
  const server = createServer((_request, response) => {
    Readable.from(Array.from({ length: PIECES }, () => PIECE)).pipe(response);
  });
  const address = `http://127.0.0.1:${await listen(server)}/app.zip`;
  const file = { address, size: PIECE.length * PIECES, sha512: hash.digest('base64') };
  const fetch = createNetworkFetch(async () => ({
    http: undefined,
    https: undefined,
    direct: [],
  }));
  const { signal } = new AbortController();
  const bare: number[] = [];
  const checked: number[] = [];
  let reports = 0;

  async function time(samples: number[], work: () => Promise<unknown>): Promise<void> {
    const began = performance.now();
    await work();
    samples.push(performance.now() - began);
  }

  try {
    for (let round = 0; round < 7; round += 1) {
      await time(bare, async () => {
        const { body } = await fetch(address);
        if (body) await pipeline(body, createWriteStream(join(folder, 'bare')));
      });
      await time(checked, () =>
        downloadFile(file, {
          directory: folder,
          fetch: (url) => fetch(url, { signal }),
          signal,
          onProgress() {
            reports += 1;
          },
        }),
      );
      rmSync(join(folder, 'app.zip'));
    }
    const share = median(bare) / median(checked);
    say('download of 200 MiB', `${Math.round(share * 100)} % of the unchecked speed`, 'half');
    const seconds = checked.reduce((sum, each) => sum + each, 0) / 1000;
    say('progress of a download', `${(reports / seconds).toFixed(1)} a second`, 'under 10');
  } finally {
    server.close();
    server.closeAllConnections();
    rmSync(folder, { recursive: true });
  }
}

if (import.meta.main) await measureUpdates();
