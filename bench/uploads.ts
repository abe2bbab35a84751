// Measures three large uploads at once, and how long they block the app. The storage and the app's
// code run in separate processes, so that only the app's memory counts.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { listen } from '../peers/common/listen.ts';
import { createMyFilesUploadQueue } from '../src/library/uploads/queue.ts';
import { netStoragePut } from '../src/library/uploads/storage-put.ts';
import { createNetworkFetch } from '../src/platform/desktop/network-fetch.ts';
import { printMeasurement } from './measurements.ts';

const MIB = 1024 * 1024;
const FILE_MIB = 100;
const FILES = 3;

interface Cost {
  readonly memoryMib: number;
  /** The longest block of the event loop. */
  readonly blockedMs: number;
  readonly blockedAtRestMs: number;
}

export async function measureUploads(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-uploads-'));
  const files = Array.from({ length: FILES }, (_, index) => join(folder, `${index}`));
  for (const path of files) writeFileSync(path, Buffer.alloc(FILE_MIB * MIB, path));
  const storage = fork(import.meta.filename, ['storage']);
  const [origin] = await once(storage, 'message');
  const app = fork(import.meta.filename, ['app', origin, ...files]);
  const [{ memoryMib, blockedMs, blockedAtRestMs }] = (await once(app, 'message')) as [Cost];
  storage.kill();
  rmSync(folder, { recursive: true });
  const size = `${FILES} uploads of ${FILE_MIB} MiB`;
  printMeasurement(
    size,
    `${Math.round(memoryMib)} MiB more memory`,
    `little more than ${FILES * FILE_MIB}`,
  );
  const [busy, idle] = [blockedMs, blockedAtRestMs].map(Math.round);
  printMeasurement(size, `longest block ${busy} ms, at rest ${idle}`, 'at most 20 ms');
}

async function runStorage(): Promise<void> {
  const server = createServer((request, response) => {
    request.resume().on('end', () => response.end());
  });
  process.send?.(`http://127.0.0.1:${await listen(server)}`);
}

async function runApp(origin: string, files: readonly string[]): Promise<void> {
  const fetch = createNetworkFetch(async () => ({ http: undefined, https: undefined, direct: [] }));
  const file = { id: 'f', kind: 'file', parentId: null, name: 'f', createdAt: '2026-01-01' };
  const upload = { url: origin, headers: { 'content-type': 'text/plain' } };
  const queue = createMyFilesUploadQueue({
    client: {
      owner: () => ({ slug: 'juniper', signal: new AbortController().signal }),
      call: async () => ({ kind: 'ok', value: { status: 200, body: { file, upload } } }),
      list: async () => ({ kind: 'failed' }),
      remove: async () => ({ kind: 'failed' }),
    },
    appOrigin: origin,
    put: netStoragePut(fetch),
    push() {},
    uploaded() {},
    async replaced() {},
    log: console.error,
  });
  const send = async (path: string) => {
    const { kind } = await queue.uploadFile(path, null);
    if (kind !== 'uploaded') throw new Error(`An upload has ${kind}.`);
  };

  // A first upload warms the process up.
  await send(import.meta.filename);
  const blockedAtRestMs = await longestDelay(() => wait(2000));
  const memory = () => process.resourceUsage().maxRSS / 1024;
  const before = memory();
  const blockedMs = await longestDelay(() => Promise.all(files.map(send)));
  const cost: Cost = { memoryMib: memory() - before, blockedMs, blockedAtRestMs };
  process.send?.(cost, () => process.exit());
}

/** Returns the longest block of the event loop during the work, in milliseconds. */
async function longestDelay(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await work();
  delay.disable();
  return delay.max / 1e6;
}

if (import.meta.main) {
  const [role, origin = '', ...files] = process.argv.slice(2);
  if (role === 'storage') await runStorage();
  else if (role === 'app') await runApp(origin, files);
}
