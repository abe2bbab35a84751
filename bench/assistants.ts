// Measures assistants' materials in the running app: a sync without changes, the plan of an upload,
// and how long the page waits meanwhile.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { sha256OfFile } from '../src/common/sha256.ts';
import type { SignedInApp } from '../tests/support/signed-in-app.ts';
import { median, printMeasurement } from './measurements.ts';
import { withSignedInApp } from './signed-in-app.ts';

const FILES = 500;
const MEBIBYTE = 1024 * 1024;
const ROUNDS = 3;

export function measureAssistants(): Promise<void> {
  return withSignedInApp(async (app) => {
    const folder = join(app.home, 'materials');
    mkdirSync(folder);
    const paths = Array.from({ length: FILES }, (_, index) => join(folder, `${index}.txt`));
    for (const [index, path] of paths.entries()) {
      writeFileSync(path, Buffer.alloc(MEBIBYTE, `${index} `));
    }
    await measureSync(app, paths);
    await measurePlan(app, folder);
  });
}

async function measureSync(app: SignedInApp, paths: readonly string[]): Promise<void> {
  const { user, appServer, storage } = app;
  const team = appServer.files.teamSpace('juniper');
  const { id: ref } = team.addFolder('Materials');
  for (const [index, path] of paths.entries()) {
    await team.save(`${index}.txt`, readFileSync(path), ref);
  }
  const item = JSON.stringify({ source: 'team-space', kind: 'folder', ref });
  const call = `ravkAssistantMaterials.sync([${item}])`;
  const sync = async () => Number(await user.evaluate(timed(call)));
  const copy = Object(await user.evaluate(`${call}.then(({ entries }) => entries[0])`));
  const copies = paths.map((path) => join(copy.path, basename(path)));
  const before = { storage: storage.requests.length, listings: listings(app) };
  const [ours, alone]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    const began = performance.now();
    for (const path of copies) await sha256OfFile(path);
    alone.push(performance.now() - began);
    ours.push(await sync());
  }
  const downloads = storage.requests.length - before.storage;
  const listingCount = (listings(app) - before.listings) / ROUNDS;
  printMeasurement(
    `sync of ${FILES} unchanged files`,
    `${Math.round(median(ours))} ms, ${(median(ours) / median(alone)).toFixed(2)} times a hash of them`,
    `at most 1.25 times; ${downloads} downloads, ${listingCount} listing per sync`,
  );
}

function listings({ appServer }: SignedInApp): number {
  return appServer.requests.filter(({ path }) => path.endsWith('/api/team-space')).length;
}

async function measurePlan(app: SignedInApp, folder: string): Promise<void> {
  const { user, desktop } = app;
  desktop.choose('pick-folders', folder);
  const id = await user.evaluate(SAVE);
  const before = costs(app);
  const [milliseconds, longest] = Object(await user.evaluate(planWhileAsking(String(id))));
  const after = costs(app);
  const times = ((after.readBytes - before.readBytes) / (FILES * MEBIBYTE)).toFixed(2);
  const growth = Math.round((after.memory - before.memory) / MEBIBYTE);
  printMeasurement(
    `upload plan of ${FILES} files`,
    `${Math.round(milliseconds)} ms, reads them ${times} times`,
    `once; ${growth} MiB more memory, the page waits at most ${Math.round(longest)} ms`,
  );
}

/** Returns what the app's own process has read, and its memory, from Linux's /proc. */
function costs({ processes }: SignedInApp) {
  const command = `${process.execPath} ${dirname(import.meta.dirname)} `;
  const id = processes().find(({ commandLine }) => commandLine === command)?.id;
  const number = (file: string, name: string) =>
    Number(
      new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(readFileSync(`/proc/${id}/${file}`, 'utf8'))?.[1],
    );
  return { readBytes: number('io', 'rchar'), memory: number('status', 'VmRSS') * 1024 };
}

function timed(call: string): string {
  return `(async () => {
    const began = performance.now();
    await ${call};
    return performance.now() - began;
  })()`;
}

const SAVE = `(async () => {
  const { picked: [{ path: ref, ...material }] } = await ravkAssistantMaterials.pick('folder');
  const materials = [{ ...material, ref, source: 'local', purpose: 'all' }];
  const body = JSON.stringify({ name: 'Measured', materials });
  const saved = await fetch('/api/assistants/save', { method: 'POST', body });
  return (await saved.json()).id;
})()`;

const planWhileAsking = (id: string) => `(async () => {
  const began = performance.now();
  let longest = 0;
  let isDone = false;
  const planned = ravkAssistantUpload.plan('${id}').then(({ kind }) => {
    if (kind !== 'ok') throw new Error(kind);
    isDone = true;
  });
  while (!isDone) {
    const asked = performance.now();
    await ravkAssistantUpload.uploaded();
    longest = Math.max(longest, performance.now() - asked);
  }
  await planned;
  return [performance.now() - began, longest];
})()`;
