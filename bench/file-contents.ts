// Measures the download of a large cloud file, and the search among many. The storage and the app's
// code run in separate processes, so that only the app's memory counts.
import { fork } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { listen } from '../peers/common/listen.ts';
import { findByPath } from '../src/library/agent/find-by-path.ts';
import { createMyFilesCache } from '../src/library/contents/cache.ts';
import { createMyFilesFetch } from '../src/library/contents/fetch.ts';
import type { MyFileNode } from '../src/library/records.ts';
import { createNetworkFetch } from '../src/platform/desktop/network-fetch.ts';
import { median, printMeasurement } from './measurements.ts';

const MIB = 1024 * 1024;
const FILE_MIB = 1024;
/** A first download warms the process up. */
const FIRST_MIB = 100;
const NODES = 50_000;
const ROUNDS = 5;

interface Cost {
  readonly memoryMib: number;
  readonly checkMs: number;
  readonly tenthMs: number;
}

export async function measureFileContents(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-contents-'));
  const storage = fork(import.meta.filename, ['storage']);
  const [origin] = await once(storage, 'message');
  const app = fork(import.meta.filename, ['app', origin, folder]);
  const [cost] = (await once(app, 'message')) as [Cost];
  storage.kill();
  rmSync(folder, { recursive: true });
  const memory = Math.round(cost.memoryMib);
  const check = Math.round(cost.checkMs);
  const tenth = Math.round(cost.tenthMs);
  const more = `${memory} MiB more memory than ${FIRST_MIB}`;
  printMeasurement(`download of ${FILE_MIB} MiB`, more, 'little or none');
  printMeasurement(
    'tenth read of its start',
    `${tenth} ms`,
    `far less than the ${check} ms for a hash of the whole file`,
  );
  measureFind();
}

function measureFind(): void {
  const node = (kind: MyFileNode['kind'], name: string, parentId: string | null) =>
    Object({ id: name, kind, name, parentId, byteSize: null, sha256: null }) as MyFileNode;
  const folders = Array.from({ length: 500 }, (_, index) => node('folder', `Week ${index}`, null));
  // Unsorted, so that the search has to sort them.
  const files = Array.from({ length: NODES }, (_, index) =>
    node('file', `Report ${(index * 7919) % NODES}.md`, `Week ${index % folders.length}`),
  );
  const paths = files.map(({ name, parentId }) => `${parentId}/${name}`);
  const { compare } = new Intl.Collator();
  const found = timed(() =>
    findByPath([...folders, ...files], { query: 'report', kind: 'file', offset: 0 }),
  );
  const sorted = timed(() => paths.toSorted(compare));
  const times = `${Math.round(found)} ms, ${(found / sorted).toFixed(1)} times`;
  printMeasurement(
    `find in ${NODES} files`,
    times,
    `at most 3 times a plain sort, ${Math.round(sorted)} ms`,
  );
}

function timed(work: () => unknown): number {
  return median(
    Array.from({ length: ROUNDS }, () => {
      const began = performance.now();
      work();
      return performance.now() - began;
    }),
  );
}

async function runStorage(): Promise<void> {
  const server = createServer(({ url = '' }, response) => {
    Readable.from(pieces(Number(url.slice(1)))).pipe(response);
  });
  process.send?.(`http://127.0.0.1:${await listen(server)}`);
}

function* pieces(count: number): Generator<Uint8Array> {
  const piece = Buffer.alloc(MIB);
  for (let sent = 0; sent < count; sent += 1) yield piece;
}

async function runApp(origin: string, directory: string): Promise<void> {
  const fetch = createNetworkFetch(async () => ({ http: undefined, https: undefined, direct: [] }));
  const log = console.error;
  const hashes = new Map([FIRST_MIB, FILE_MIB].map((mib) => [String(mib), hashOf(mib)]));
  /** Opens the cache as at a start of the app. The names of the files are their sizes in MiB. */
  const open = () => {
    const cache = createMyFilesCache({
      client: {
        owner: () => ({ slug: 'juniper', signal: new AbortController().signal }),
        call: async (_method, [id]) => ({
          kind: 'ok',
          value: { status: 200, body: { url: `${origin}/${id}` } },
        }),
      },
      request: fetch,
      appOrigin: origin,
      directory,
      space: 'my-files',
      log,
    });
    const file = async (id: string) => {
      const value = Object({
        id,
        name: id,
        byteSize: Number(id) * MIB,
        sha256: hashes.get(id),
      });
      return { kind: 'ok', value: value as MyFileNode } as const;
    };
    const pickSaveLocation = async () => undefined;
    return createMyFilesFetch({
      service: { file, list: async () => ({ kind: 'failed' }) },
      cache,
      pickSaveLocation,
      markOrigin: async () => {},
      space: 'my-files',
      log,
    });
  };
  const readHead = async ({ read }: ReturnType<typeof open>, mib = FILE_MIB) => {
    const began = performance.now();
    const { kind } = await read(`${mib}`, 4096, 'head');
    if (kind !== 'ok') throw new Error(`The file is ${kind}.`);
    return performance.now() - began;
  };

  const memory = () => process.resourceUsage().maxRSS / 1024;
  const first = open();
  await readHead(first, FIRST_MIB);
  const before = memory();
  await readHead(first);
  const memoryMib = memory() - before;
  const started = open();
  const checkMs = await readHead(started);
  let tenthMs = 0;
  for (let time = 2; time <= 10; time += 1) tenthMs = await readHead(started);
  const cost: Cost = { memoryMib, checkMs, tenthMs };
  process.send?.(cost, () => process.exit());
}

function hashOf(mib: number): string {
  const hash = createHash('sha256');
  for (const piece of pieces(mib)) hash.update(piece);
  return hash.digest('hex');
}

if (import.meta.main) {
  const [role, origin = '', directory = ''] = process.argv.slice(2);
  if (role === 'storage') await runStorage();
  else if (role === 'app') await runApp(origin, directory);
}
