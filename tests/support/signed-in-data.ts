// What the app keeps on the computer of somebody who has signed in. `npm test` makes it anew, and so
// does a test that is run by hand and finds none that still serves.
import { cpSync, globSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { prepareApp, type TestLifetime } from './app.ts';

const ROOT = dirname(dirname(import.meta.dirname));
/** Holds user-data directories, each named by when it was made. None changes, so all can be copied. */
const KEPT = join(ROOT, '.cache', 'signed-in');
/** The session's token lives for an hour, and no test should be the one that renews it. */
const KEPT_FOR_MS = 40 * 60_000;
/** What decides how a sign-in is kept. After a change there, nobody can go on with an older one. */
const KEPT_BY = ['src/account', 'peers/auth-server', 'peers/common'];
/** What tells of a run, not of a person. */
const PASSING = ['logs', 'instance.lock'];

/** The user-data directory of Mei, who has signed in and quit. */
export async function signedInData(): Promise<string> {
  mkdirSync(KEPT, { recursive: true });
  const madeAt = Math.max(0, ...readdirSync(KEPT).map(Number).filter(Number.isFinite));
  return isFresh(madeAt) ? join(KEPT, String(madeAt)) : signIn();
}

function isFresh(madeAt: number): boolean {
  const sources = globSync(
    KEPT_BY.map((folder) => `${folder}/**/*.ts`),
    { cwd: ROOT },
  );
  return (
    Date.now() - madeAt < KEPT_FOR_MS &&
    sources.every((path) => statSync(join(ROOT, path)).ctimeMs < madeAt)
  );
}

async function signIn(): Promise<string> {
  const madeAt = Date.now();
  const endings: (() => Promise<void>)[] = [];
  const owner: TestLifetime = {
    after: (end) => void endings.push(end),
    diagnostic: console.error,
  };
  try {
    const app = await prepareApp(owner);
    app.start();
    await app.user.clicks('登录');
    await app.approveSignIn('mei');
    await app.user.sees('Mei Lin');
    await app.quit();
    for (const name of PASSING) rmSync(join(app.directory, name), { recursive: true });

    const kept = join(KEPT, String(madeAt));
    const unfinished = `${kept}-${process.pid}`;
    cpSync(app.directory, unfinished, { recursive: true });
    renameSync(unfinished, kept);
    for (const name of readdirSync(KEPT)) {
      const old = madeAt - Number.parseInt(name, 10) > 2 * KEPT_FOR_MS;
      if (old) rmSync(join(KEPT, name), { recursive: true, force: true });
    }
    return kept;
  } finally {
    for (const end of endings) await end();
  }
}

if (import.meta.main) await signIn();
