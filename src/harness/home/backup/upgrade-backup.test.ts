import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  promises,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith, withUnreadableFiles } from '../../../../tests/support/folder.ts';
import { cloneFile } from '../copy-file.ts';
import { recoverHome } from '../swap-home.ts';
import { describePreUpgradeBackupFailure, formatBytes } from './backup-failure.ts';
import { removeSupersededBackups } from './superseded-backups.ts';
import { ensurePreUpgradeBackup, type PreUpgradeBackupOptions } from './upgrade-backup.ts';

const MARKER = 'harness/.desktop-pre-upgrade-backup.json';
const MANIFEST = '.desktop-backup-manifest.json';
const BACKUP = 'harness.pre-0.2.2';
const COMPLETE = JSON.stringify({ protocol: 1, baseline: '0.2.2' });

/** Creates a user-data folder with these files. */
function prepare(t: TestContext, files: Readonly<Record<string, string>>) {
  const userData = folderWith(t, files);
  const at = (path: string) => join(userData, path);
  const lines: string[] = [];
  const note = (line: string) => void lines.push(line);
  return {
    at,
    lines,
    read: (path: string) => readFileSync(at(path), 'utf8'),
    readJson: (path: string) => JSON.parse(readFileSync(at(path), 'utf8')),
    pass: (options: Partial<PreUpgradeBackupOptions> = {}) =>
      ensurePreUpgradeBackup({ userData, note, ...options }),
    cleanUp: (superseded?: readonly string[]) =>
      removeSupersededBackups({ userData, note, ...(superseded && { superseded }) }),
  };
}

test('copies a used home once, without packages and caches', async (t) => {
  const home = prepare(t, {
    'harness/settings.yaml': 'a: 1\n',
    'harness/sessions/one.json': '{}',
    'harness/sessions/cache/kept': 'x',
    'harness/cache/left': 'x',
    'harness/profiles/web/node_modules/left': 'x',
    'harness/node_modules': 'only a file',
  });
  symlinkSync('../nowhere', home.at('harness/sessions/link'));
  const now = () => new Date(0);
  const result = await home.pass({ now });
  const omitted = ['cache', 'profiles/web/node_modules'];
  const counts = { files: 4, bytes: 19, omitted };
  assert.deepEqual(
    result.outcome === 'backed-up' && { ...result, omitted: result.omitted.toSorted() },
    { outcome: 'backed-up', launchAllowed: true, backupPath: home.at(BACKUP), ...counts },
  );
  assert.deepEqual(readdirSync(home.at(BACKUP), { recursive: true }).sort(), [
    MANIFEST,
    'node_modules',
    'profiles',
    'profiles/web',
    'sessions',
    'sessions/cache',
    'sessions/cache/kept',
    'sessions/link',
    'sessions/one.json',
    'settings.yaml',
  ]);
  assert.equal(readlinkSync(home.at(`${BACKUP}/sessions/link`)), '../nowhere');
  assert.equal(home.read(`${BACKUP}/settings.yaml`), 'a: 1\n');
  assert.equal(statSync(home.at(BACKUP)).mode & 0o777, 0o700);
  const { omitted: listed, ...manifest } = home.readJson(`${BACKUP}/${MANIFEST}`);
  assert.deepEqual(listed.sort(), omitted);
  assert.deepEqual(manifest, {
    protocol: 1,
    baseline: '0.2.2',
    source: home.at('harness'),
    createdAt: '1970-01-01T00:00:00.000Z',
    files: 4,
    bytes: 19,
    unrecreatedLinks: [],
  });
  assert.deepEqual(home.readJson(MARKER), {
    protocol: 1,
    baseline: '0.2.2',
    outcome: 'backed-up',
    backup: home.at(BACKUP),
    at: '1970-01-01T00:00:00.000Z',
  });

  rmSync(home.at(BACKUP), { recursive: true });
  const copyFile = () => assert.fail('copied again');
  assert.deepEqual(await home.pass({ copyFile }), { outcome: 'already-done', launchAllowed: true });
});

test('decides by what is in the home and next to it', async (t) => {
  const used = { 'harness/settings.yaml': '' };
  const marker = (value: object) => ({ [MARKER]: JSON.stringify(value) });
  const cases: Readonly<Record<string, readonly [Readonly<Record<string, string>>, object]>> = {
    'no home': [{}, { outcome: 'fresh-install' }],
    'only files of the app itself': [
      {
        ...marker({ protocol: 1, baseline: '0.2.1', outcome: 'backed-up' }),
        'harness/.web-import-decision.json': '{}',
      },
      { outcome: 'fresh-install' },
    ],
    'a marker in another format': [
      { ...used, ...marker({ protocol: 2, baseline: '0.2.2', outcome: 'backed-up' }) },
      { outcome: 'backed-up' },
    ],
    'a marker that a power cut has emptied': [
      { ...used, [MARKER]: '' },
      { outcome: 'failed', stage: 'inspect', kind: 'io' },
    ],
    'a finished backup': [{ ...used, [`${BACKUP}/${MANIFEST}`]: COMPLETE }, { outcome: 'adopted' }],
    'a backup of a home that an import has replaced': [
      {
        ...used,
        'harness/.web-import-decision.json': '{"decision":"imported"}',
        [`${BACKUP}/${MANIFEST}`]: COMPLETE,
        [`${BACKUP}/old`]: '',
      },
      { outcome: 'backed-up' },
    ],
    'a backup for another version': [
      { ...used, [`${BACKUP}/${MANIFEST}`]: '{"protocol":1,"baseline":"0.2.1"}' },
      { outcome: 'failed', stage: 'inspect', kind: 'unverified-backup' },
    ],
    "a file at the backup's path": [
      { ...used, [BACKUP]: COMPLETE },
      { outcome: 'failed', stage: 'inspect', kind: 'io' },
    ],
    'an unfinished backup': [{ ...used, [`${BACKUP}.partial/old`]: '' }, { outcome: 'backed-up' }],
  };
  for (const [name, [files, expected]] of Object.entries(cases)) {
    await t.test(name, async (t) => {
      const home = prepare(t, files);
      const result = await home.pass();
      assert.partialDeepStrictEqual(result, expected);
      // The message must name the file that the user has to move away.
      if (result.outcome === 'failed') {
        const [, reason = ''] = describePreUpgradeBackupFailure(result, 'en').split('\n');
        assert.ok(reason.includes(home.at(name.startsWith('a marker') ? MARKER : BACKUP)), reason);
      }
      if (!('stage' in expected)) {
        assert.equal((await home.pass()).outcome, 'already-done');
      } else {
        for (const [path, text] of Object.entries(files)) assert.equal(home.read(path), text);
      }
      assert.equal(existsSync(home.at(`${BACKUP}.partial`)), false);
      assert.equal(existsSync(home.at(`${BACKUP}/old`)), false);
    });
  }
});

test('refuses the launch if the disk is too full, and says how much space is missing', async (t) => {
  const home = prepare(t, { 'harness/settings.yaml': '12345' });
  const required = 5 + 256 * 1024 * 1024;
  const refused = await home.pass({ freeBytes: async () => required - 1 });
  assert.ok(refused.outcome === 'failed');
  assert.equal(existsSync(home.at(BACKUP)), false);
  const text = describePreUpgradeBackupFailure(refused, 'en').split('\n');
  assert.match(text[1] ?? '', /about 256\.0 MB is needed, 256\.0 MB is free/);
  assert.equal(
    text[2],
    `(stage: preflight; needs ${required} byte(s) free, ${required - 1} available)`,
  );
  const other = describePreUpgradeBackupFailure({ ...refused, kind: 'unverified-backup' }, 'zh');
  assert.ok(other.includes(`（${home.at(BACKUP)}）`));
  assert.equal((await home.pass({ freeBytes: async () => required })).outcome, 'backed-up');
  const sizes = [1023, 1536, 2 ** 28, 2 ** 51].map(formatBytes);
  assert.deepEqual(sizes, ['1023 B', '1.5 KB', '256.0 MB', '2048.0 TB']);
});

test('keeps a file that is in the place of the home, and starts with a new home', async (t) => {
  const home = prepare(t, { harness: 'a file' });
  recoverHome(home.at('harness'), assert.fail);
  assert.partialDeepStrictEqual(await home.pass(), { outcome: 'fresh-install' });
  const [, kept = ''] = readdirSync(home.at('.')).sort();
  assert.match(kept, /^harness\.damaged-/);
  assert.equal(home.read(kept), 'a file');
});

test('stops the backup at an unreadable file, and names it', async (t) => {
  for (const unreadable of ['harness/sessions/one', 'harness/sessions']) {
    const home = prepare(t, { 'harness/sessions/one': 'x' });
    const refused = await withUnreadableFiles(home.at('.'), [unreadable], home.pass);
    assert.ok(refused.outcome === 'failed');
    const [, reason = ''] = describePreUpgradeBackupFailure(refused, 'en').split('\n');
    assert.ok(reason.includes(`${home.at(unreadable)} can’t be read`), reason);
    assert.deepEqual(readdirSync(home.at('.')), ['harness']);
  }
});

test('puts the backup of a home on another disk on that disk, and finds it through a link', async (t) => {
  const home = prepare(t, { 'disk/mine/settings.yaml': 'a', 'disk/old/x': '' });
  symlinkSync(home.at('disk/mine'), home.at('harness'));
  symlinkSync(home.at('disk/old'), home.at('harness.pre-0.2.1'));
  const checkedPaths: string[] = [];
  const freeBytes = async (path: string) => checkedPaths.push(path) && 2 ** 40;
  const backupPath = home.at('disk/mine.pre-0.2.2');
  assert.partialDeepStrictEqual(await home.pass({ freeBytes }), { backupPath });
  assert.deepEqual(checkedPaths, [home.at('disk')]);
  assert.equal(readlinkSync(home.at(BACKUP)), backupPath);
  assert.equal(home.read(`${BACKUP}/settings.yaml`), 'a');
  await home.cleanUp();
  assert.deepEqual(readdirSync(home.at('disk')).sort(), ['mine', 'mine.pre-0.2.2']);

  // After a power cut, the marker and the link may be missing.
  rmSync(home.at(BACKUP));
  rmSync(home.at(MARKER));
  assert.partialDeepStrictEqual(await home.pass(), { outcome: 'adopted', backupPath });
  assert.equal(readlinkSync(home.at(BACKUP)), backupPath);

  // The disk is not connected.
  renameSync(home.at('disk'), home.at('away'));
  const refused = await home.pass();
  assert.ok(refused.outcome === 'failed');
  assert.match(
    describePreUpgradeBackupFailure(refused, 'en'),
    /harness links to a folder that does/,
  );
});

test('copies a large file completely, or not at all if the copy is aborted', async (t) => {
  const { at } = prepare(t, {});
  const content = randomBytes(17 * 1024 * 1024 + 1);
  writeFileSync(at('large'), content, { mode: 0o640 });
  const copy = (signal: AbortSignal) =>
    cloneFile(at('large'), at('copy'), { size: content.length, signal });
  await assert.rejects(copy(AbortSignal.abort()), { name: 'AbortError' });
  assert.equal(existsSync(at('copy')), false);
  await copy(new AbortController().signal);
  assert.ok(readFileSync(at('copy')).equals(content));
  assert.equal(statSync(at('copy')).mode & 0o777, 0o640);
});

test('deletes a copy that failed, but ignores files that disappear while it runs', async (t) => {
  const files = Array.from({ length: 50 }, (_, index) => [`harness/${index}`, 'x']);
  const home = prepare(t, Object.fromEntries(files));
  let copies = 0;
  const failAtTwentieth = async (source: string, destination: string) => {
    copies += 1;
    if (copies === 20) throw Object.assign(new Error('no room'), { code: 'ENOSPC' });
    copyFileSync(source, destination);
  };
  const failed = await home.pass({ copyFile: failAtTwentieth });
  assert.partialDeepStrictEqual(failed, { outcome: 'failed', stage: 'copy', kind: 'no-space' });
  assert.match('detail' in failed ? failed.detail : '', /^\d+: no room$/);
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))), ['harness']);

  const launch = new AbortController();
  const copyFile = async () => launch.abort();
  const abandoned = await home.pass({ copyFile, signal: launch.signal });
  assert.deepEqual(abandoned, { outcome: 'abandoned', launchAllowed: false });
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))), ['harness']);

  const copyWithoutOne = async (source: string, destination: string) => {
    if (source === home.at('harness/7')) rmSync(source);
    copyFileSync(source, destination);
  };
  assert.equal((await home.pass({ copyFile: copyWithoutOne })).outcome, 'backed-up');
  assert.equal(readdirSync(home.at(BACKUP)).length, 50);
});

test('ignores a folder that disappears while the home is listed', async (t) => {
  const home = prepare(t, { 'harness/sessions/one.json': '{}', 'harness/settings.yaml': '' });
  const { readdir } = promises;
  t.mock.method(promises, 'readdir', async (...call: Parameters<typeof readdir>) => {
    const entries = await readdir(...call);
    // Only the backup asks for the types of the entries.
    const [folder, options] = call;
    if (folder === home.at('harness') && options) {
      rmSync(home.at('harness/sessions'), { recursive: true });
    }
    return entries;
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  assert.equal((await home.pass()).outcome, 'backed-up');
  assert.ok(existsSync(home.at(`${BACKUP}/settings.yaml`)));
});

test('deletes older backups once the current one is complete, and nothing else', async (t) => {
  const backups = {
    'harness.pre-0.2.0/a': '',
    'harness.pre-0.2.1.partial/a': '',
    'harness.pre-0.1.9/a': '',
    'harness.pre-0.2.1-mine/a': '',
  };
  const home = prepare(t, backups);
  assert.deepEqual(await home.cleanUp(), []);
  assert.match(home.lines.join('\n'), /keeping .* until a complete backup for Harness 0\.2\.2/);
  mkdirSync(home.at(BACKUP));
  writeFileSync(home.at(`${BACKUP}/${MANIFEST}`), COMPLETE);
  const removed = await home.cleanUp(['0.2.0', '0.2.1', '0.2.2']);
  assert.deepEqual(removed.toSorted(), [
    home.at('harness.pre-0.2.0'),
    home.at('harness.pre-0.2.1.partial'),
  ]);
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))).sort(), [
    'harness.pre-0.1.9',
    'harness.pre-0.2.1-mine',
    BACKUP,
  ]);
});
