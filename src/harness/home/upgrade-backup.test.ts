import assert from 'node:assert/strict';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { describePreUpgradeBackupFailure, formatBytes } from './backup-failure.ts';
import { removeSupersededBackups } from './superseded-backups.ts';
import { ensurePreUpgradeBackup, type PreUpgradeBackupOptions } from './upgrade-backup.ts';

const MARKER = 'harness/.desktop-pre-upgrade-backup.json';
const MANIFEST = '.desktop-backup-manifest.json';
const BACKUP = 'harness.pre-0.2.2';
const COMPLETE = JSON.stringify({ protocol: 1, baseline: '0.2.2' });

/** A user-data folder with these files, and the gate before a launch. */
function prepare(t: TestContext, files: Readonly<Record<string, string>>) {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-backup-'));
  t.after(() => rmSync(userData, { recursive: true }));
  const at = (path: string) => join(userData, path);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), text);
  }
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

test('a used home is copied once, without what can be fetched again', async (t) => {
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

test('what stands in the home and beside it decides what happens', async (t) => {
  const used = { 'harness/settings.yaml': '' };
  const marker = (value: object) => ({ [MARKER]: JSON.stringify(value) });
  const cases: Readonly<Record<string, readonly [Readonly<Record<string, string>>, object]>> = {
    'no home': [{}, { outcome: 'fresh-install' }],
    'only notes of the app': [
      {
        ...marker({ protocol: 1, baseline: '0.2.1', outcome: 'backed-up' }),
        'harness/.web-import-decision.json': '{}',
      },
      { outcome: 'fresh-install' },
    ],
    'a marker of another form': [
      { ...used, ...marker({ protocol: 2, baseline: '0.2.2', outcome: 'backed-up' }) },
      { outcome: 'backed-up' },
    ],
    'a marker that a power cut has emptied': [
      { ...used, [MARKER]: '' },
      { outcome: 'failed', stage: 'inspect', kind: 'io' },
    ],
    'a finished backup': [{ ...used, [`${BACKUP}/${MANIFEST}`]: COMPLETE }, { outcome: 'adopted' }],
    'the backup of another version there': [
      { ...used, [`${BACKUP}/${MANIFEST}`]: '{"protocol":1,"baseline":"0.2.1"}' },
      { outcome: 'failed', stage: 'inspect', kind: 'unverified-backup' },
    ],
    'a file there': [
      { ...used, [BACKUP]: COMPLETE },
      { outcome: 'failed', stage: 'inspect', kind: 'io' },
    ],
    'half a backup': [{ ...used, [`${BACKUP}.partial/old`]: '' }, { outcome: 'backed-up' }],
  };
  for (const [name, [files, expected]] of Object.entries(cases)) {
    await t.test(name, async (t) => {
      const home = prepare(t, files);
      const result = await home.pass();
      assert.partialDeepStrictEqual(result, expected);
      // Whoever is stuck with it reads at once what to take away.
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

test('a disk that is too small refuses the launch, and says by how much', async (t) => {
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

test('a copy that breaks off leaves no half behind, and a vanished file does not break it', async (t) => {
  const files = Array.from({ length: 50 }, (_, index) => [`harness/${index}`, 'x']);
  const home = prepare(t, Object.fromEntries(files));
  let copies = 0;
  const failing = async (source: string, destination: string) => {
    copies += 1;
    if (copies === 20) throw Object.assign(new Error('no room'), { code: 'ENOSPC' });
    copyFileSync(source, destination);
  };
  const failed = await home.pass({ copyFile: failing });
  assert.partialDeepStrictEqual(failed, { outcome: 'failed', stage: 'copy', kind: 'no-space' });
  assert.match('detail' in failed ? failed.detail : '', /^\d+: no room$/);
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))), ['harness']);

  const launch = new AbortController();
  const copyFile = async () => launch.abort();
  const abandoned = await home.pass({ copyFile, signal: launch.signal });
  assert.deepEqual(abandoned, { outcome: 'abandoned', launchAllowed: false });
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))), ['harness']);

  const losing = async (source: string, destination: string) => {
    if (source === home.at('harness/7')) rmSync(source);
    copyFileSync(source, destination);
  };
  assert.equal((await home.pass({ copyFile: losing })).outcome, 'backed-up');
  assert.equal(readdirSync(home.at(BACKUP)).length, 50);
});

test('older backups go once the present one is complete, and nothing else does', async (t) => {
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
