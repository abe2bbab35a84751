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
      damage?: (data: string) => void;
      says: RegExp;
      logs?: RegExp;
    }
  >
> = {
  'a browser that cannot be run': {
    variables: { ORVANE_BROWSER: '/nowhere/browser' },
    says: /browser.*ENOENT/s,
    logs: /unexpected error: .*browser.*ENOENT/s,
  },
  'a file where the data folder belongs': {
    damage: (data) => {
      rmSync(data, { recursive: true });
      writeFileSync(data, '');
    },
    says: /zavro-desk-dev.*EEXIST/s,
  },
  'an environment that does not exist': {
    variables: { ZAVRO_ENV: 'moon' },
    says: /moon/,
  },
  'an error that nobody caught, later': {
    // In the app's own process alone; all others begin with a file.
    variables: {
      NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(`
        if (!/\\.\\w+$/.test(process.argv[1])) setTimeout(() => Promise.reject(new Error('late')), 3000);
      `)}`,
    },
    says: /late/,
    logs: /nobody caught: Error: late/,
  },
};

test('an app that cannot start, or go on, says why, and ends as one that failed', async (t) => {
  for (const [cause, { variables, damage, says, logs = /^/ }] of Object.entries(CAUSES)) {
    await t.test(cause, async (t) => {
      const app = await prepareApp(t, variables);
      damage?.(app.directory);
      app.start();
      assert.equal(await app.ended(), 1);
      const [call] = app.desktop.calls;
      assert.equal(call?.operation, 'show-error');
      assert.match(call.values.join('\n'), says);
      assert.match(app.log(), logs);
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
