import assert from 'node:assert/strict';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';

const CAUSES: Readonly<
  Record<
    string,
    {
      variables?: Record<string, string>;
      damage?: (dataFolder: string) => void;
      message: RegExp;
      log?: RegExp;
    }
  >
> = {
  'a browser that cannot be run': {
    variables: { ORVANE_BROWSER: '/nowhere/browser' },
    message: /browser.*ENOENT/s,
    log: /unexpected error: .*browser.*ENOENT/s,
  },
  'a file where the data folder belongs': {
    damage: (dataFolder) => {
      rmSync(dataFolder, { recursive: true });
      writeFileSync(dataFolder, '');
    },
    message: /zavro-desk-dev.*EEXIST/s,
  },
  'an environment that does not exist': {
    variables: { ZAVRO_ENV: 'moon' },
    message: /moon/,
  },
  'an uncaught error after the start': {
    // Fails only in the app's own process. The command lines of all others start with a file.
    variables: {
      NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(`
        if (!/\\.\\w+$/.test(process.argv[1])) setTimeout(() => Promise.reject(new Error('late')), 3000);
      `)}`,
    },
    message: /late/,
    log: /uncaught error: Error: late/,
  },
};

test('explains why the app cannot start or continue, and exits with an error code', async (t) => {
  for (const [cause, { variables, damage, message, log = /^/ }] of Object.entries(CAUSES)) {
    await t.test(cause, async (t) => {
      const app = await prepareApp(t, variables);
      damage?.(app.directory);
      app.start();
      assert.equal(await app.ended(), 1);
      const [call] = app.desktop.calls;
      assert.equal(call?.operation, 'show-error');
      assert.match(call.values.join('\n'), message);
      assert.match(app.log(), log);
    });
  }
});

test('starts although the lock is a folder and the browser profile a file', async (t) => {
  const app = await prepareApp(t);
  mkdirSync(join(app.directory, 'instance.lock'), { recursive: true });
  for (const name of ['browser', 'Partitions']) {
    rmSync(join(app.directory, name), { recursive: true, force: true });
    writeFileSync(join(app.directory, name), '');
  }
  app.start();
  await app.user.sees('登录');
});
