// Creates the data folder of a signed-in user once for all tests. `npm test` runs this file first. A
// single test creates the data itself if there is none that it can use.
import { cpSync, globSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { prepareApp, type TestLifetime } from './app.ts';

const ROOT = dirname(dirname(import.meta.dirname));
/**
 * Contains one data folder per sign-in, named after its time. They never change, so tests can copy
 * them at any moment.
 */
const CACHE = join(ROOT, '.cache', 'signed-in');
/** The access token is valid for an hour, and no test should have to renew it. */
const MAXIMUM_AGE_MS = 40 * 60_000;
/** Source folders that determine how a sign-in is stored. Data from before a change is outdated. */
const SOURCES = ['src/account', 'peers/auth-server', 'peers/common'];
/** Files of the app's run, which are not part of the user's data. */
const TEMPORARY_FILES = ['logs', 'instance.lock'];

/** Returns the data folder of Mei, who has signed in and quit the app. */
export async function signedInData(): Promise<string> {
  mkdirSync(CACHE, { recursive: true });
  const createdAt = Math.max(0, ...readdirSync(CACHE).map(Number).filter(Number.isFinite));
  return isFresh(createdAt) ? join(CACHE, String(createdAt)) : signIn();
}

function isFresh(createdAt: number): boolean {
  const sources = globSync(
    SOURCES.map((folder) => `${folder}/**/*.ts`),
    { cwd: ROOT },
  );
  return (
    Date.now() - createdAt < MAXIMUM_AGE_MS &&
    sources.every((path) => statSync(join(ROOT, path)).ctimeMs < createdAt)
  );
}

async function signIn(): Promise<string> {
  const createdAt = Date.now();
  const cleanups: (() => Promise<void>)[] = [];
  const lifetime: TestLifetime = {
    after: (cleanup) => void cleanups.push(cleanup),
    diagnostic: console.error,
  };
  try {
    const app = await prepareApp(lifetime);
    app.start();
    await app.user.clicks('登录');
    await app.approveSignIn('mei');
    await app.user.sees('Mei Lin');
    await app.quit();
    for (const name of TEMPORARY_FILES) rmSync(join(app.directory, name), { recursive: true });

    const finished = join(CACHE, String(createdAt));
    const unfinished = `${finished}-${process.pid}`;
    cpSync(app.directory, unfinished, { recursive: true });
    renameSync(unfinished, finished);
    for (const name of readdirSync(CACHE)) {
      const isOutdated = createdAt - Number.parseInt(name, 10) > 2 * MAXIMUM_AGE_MS;
      if (isOutdated) rmSync(join(CACHE, name), { recursive: true, force: true });
    }
    return finished;
  } finally {
    for (const cleanup of cleanups) await cleanup();
  }
}

if (import.meta.main) await signIn();
