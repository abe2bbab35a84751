// Measures many cloud files: how long the page waits for a long list, and how a thousand uploads at
// once load the page and the server.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { issueAccessToken } from '../peers/common/access-token.ts';
import { findTestUser } from '../peers/common/test-users.ts';
import type { SignedInApp } from '../tests/support/signed-in-app.ts';
import { until } from '../tests/support/until.ts';
import { median, printMeasurement } from './measurements.ts';
import { withSignedInApp } from './signed-in-app.ts';

const ROUNDS = 5;
const NODES = 50_000;
const UPLOADS = 1000;

export function measureLibrary(): Promise<void> {
  return withSignedInApp(async (app) => {
    await measureUploads(app);
    await measureListing(app);
  });
}

async function measureListing({ user, appServer }: SignedInApp): Promise<void> {
  const mine = appServer.files.myFiles('mei');
  for (let index = 0; index < NODES; index += 1) mine.addFolder(`Report ${index}`);
  const mei = findTestUser('mei');
  if (!mei) throw new Error('Nobody has the files.');
  const headers = { authorization: `Bearer ${issueAccessToken(mei, 600)}` };
  const address = `${appServer.origin}/s/juniper/api/my-files`;
  const alone: number[] = [];
  const ours: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const began = performance.now();
    const response = await fetch(address, { headers });
    JSON.stringify(await response.json());
    alone.push(performance.now() - began);
    ours.push(Number(await user.evaluate(LIST)));
  }
  const times = (median(ours) / median(alone)).toFixed(1);
  printMeasurement(
    `list of ${NODES} to a page`,
    `${Math.round(median(ours))} ms, ${times} times the request`,
    `at most 2 times; the request and its JSON alone take ${Math.round(median(alone))} ms`,
  );
}

const LIST = `(async () => {
  const began = performance.now();
  const { listing } = await ravkMyFiles.list();
  if (listing.nodes.length !== ${NODES}) throw new Error('Some are missing.');
  return performance.now() - began;
})()`;

async function measureUploads({ user, appServer, home }: SignedInApp): Promise<void> {
  const folder = join(home, 'Reports');
  mkdirSync(folder);
  for (let index = 0; index < UPLOADS; index += 1) {
    writeFileSync(join(folder, `${index}.txt`), `Report ${index}`);
  }
  await user.clicks('文件');
  await user.evaluate(COUNT);
  const began = performance.now();
  await user.drops('上传到团队空间', folder);
  const told = await until('the last upload', async () => {
    const { done, pushes } = Object(await user.evaluate('told'));
    return done === UPLOADS && Number(pushes);
  });
  const seconds = (performance.now() - began) / 1000;
  const lists = appServer.requests.filter(({ path }) => path.endsWith('/api/team-space')).length;
  const perSecond = (count: number) => (count / seconds).toFixed(1);
  printMeasurement(
    `${UPLOADS} uploads`,
    `${Math.round(seconds)} s`,
    `per second ${perSecond(told)} updates and ${perSecond(lists)} listings, at most 4`,
  );
}

/** Counts the updates that the page receives, and the finished uploads. */
const COUNT = `void (globalThis.told = { pushes: 0, done: 0 }, ravkTeamSpace.onUploads(({ uploads }) => {
  told.pushes += 1;
  told.done = uploads.filter(({ status }) => status === 'done').length;
}))`;
