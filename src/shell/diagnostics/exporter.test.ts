import assert from 'node:assert/strict';
import { chmodSync, readdirSync, readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { unpackArchive } from '../../../tests/support/archives.ts';
import { folderWith, readText } from '../../../tests/support/folder.ts';
import type { DiagnosticsStage } from './collect.ts';
import { createDiagnosticsExporter, type DiagnosticsExporterHost } from './exporter.ts';
import { describeDiagnosticsExport } from './texts.ts';

const STAGE: DiagnosticsStage = {
  entryPoint: 'startup-failure-page',
  failure: { kind: 'harness-exit', message: 'gone with launch-token-1' },
};
const LAUNCH_TOKEN = 'launch-token-1';
const BRIDGE_TOKEN = 'bridge-token-2';

function exporterIn(t: TestContext, files: Readonly<Record<string, string>>) {
  const folder = folderWith(t, { 'out/old.zip': 'old', ...files });
  const log: string[] = [];
  const start = (changes: Partial<DiagnosticsExporterHost> = {}) =>
    createDiagnosticsExporter({
      productName: 'Orvane AI',
      sources: () => ({
        deskLogPath: join(folder, 'harness.log'),
        harnessLogDir: join(folder, 'logs'),
        crashReportDir: join(folder, 'outbox'),
        versions: { desk: '1.4.0' },
        environment: 'development',
        secrets: [LAUNCH_TOKEN, BRIDGE_TOKEN],
        homeDir: '/data/ann',
      }),
      chooseSavePath: async (name) => join(folder, 'out', name),
      log: (line) => void log.push(line),
      now: () => new Date(2030, 0, 2, 3, 4, 5),
      ...changes,
    });
  return { folder, log, start };
}

test('writes a standard ZIP file without any secret or part of one', async (t) => {
  const planted = [
    'Authorization: Basic cGxhbnRlZDpzZWNyZXQ=',
    `http://127.0.0.1:4000/?token=${LAUNCH_TOKEN}`,
    `http://127.0.0.1:4001/${BRIDGE_TOKEN}/mcp`,
    '/data/ann/notes.txt',
  ];
  const record = (day: number, message: string) =>
    JSON.stringify({ occurredAt: `2030-01-${10 + day}T00:00:00.000Z`, sequence: day, message });
  const recordName = (index: number) => `${index}0000000-0000-4000-8000-000000000000.json`;
  // The export cuts a line or the file at each of these positions.
  const lines = planted.flatMap((text) => [text, `${'x'.repeat(3990 - text.length / 2)} ${text}`]);
  const rest = `${lines.join('\n')}\n`;
  const cutToken = `z ${BRIDGE_TOKEN} `;
  const beforeRest = 1024 * 1024 + 'z bridge-'.length - cutToken.length - rest.length;
  const { folder, log, start } = exporterIn(t, {
    'harness.log': rest,
    'logs/startup-1.log': `${cutToken}${'x'.repeat(beforeRest - 1)}\n${rest}`,
    'logs/startup-2.log': cutToken.repeat(100_000),
    'logs/startup-3.log': 'three\r\n',
    'logs/startup-4.log': 'four',
    'logs/other.log': 'other',
    'outbox/notes.json': 'no record',
    ...Object.fromEntries(
      Array.from({ length: 8 }, (_, index) => [
        `outbox/${recordName(index)}`,
        record(index, planted.join(' ')),
      ]),
    ),
    [`outbox/${recordName(8)}`]: 'x'.repeat(2 * 1024 * 1024),
    [`outbox/${recordName(9)}`]: `broken ${planted[0]}`,
  });
  for (const [index, name] of ['3', '2', '1', '4'].entries()) {
    utimesSync(join(folder, 'logs', `startup-${name}.log`), 1000, 1000 - index);
  }
  const result = await start().export(STAGE);
  assert.equal(result.status, 'saved');
  const archive = join(folder, 'out', 'Orvane-AI-diagnostics-20300102-030405.zip');
  const unpacked = await unpackArchive(readFileSync(archive));
  const textOf = (name: string) => unpacked.find((file) => file.name === name)?.text ?? '';
  assert.deepEqual(
    unpacked.slice(0, 5).map(({ name }) => name),
    [
      'summary.json',
      'desk.log',
      'harness-startup/startup-3.log',
      'harness-startup/startup-2.log',
      'harness-startup/startup-1.log',
    ],
  );
  // Archives save only every second second.
  assert.deepEqual(unpacked[1]?.date, new Date(2030, 0, 2, 3, 4, 4));
  assert.match(
    String(log),
    /diagnostics exported \(startup-failure-page\): summary.json, desk.log/,
  );

  const everything = unpacked.map(({ text }) => text).join('\n');
  for (const secret of ['cGxhbnR', 'launch-t', 'token-1', 'bridge-t', 'token-2', '/data/ann']) {
    assert.equal(everything.includes(secret), false, secret);
  }
  assert.equal(textOf('harness-startup/startup-3.log'), 'three\n');
  const summary = JSON.parse(textOf('summary.json'));
  assert.equal(summary.stage.failure.message, 'gone with [REDACTED]');
  assert.deepEqual(summary.logs.desk, { file: 'harness.log', status: 'ok', lines: lines.length });
  const { status, included, total, files } = summary.crashReports;
  assert.deepEqual([status, included, total, files.length], ['ok', 9, 10, 10]);
  assert.deepEqual(
    files.find(({ name }: { name: string }) => name === recordName(8)),
    {
      name: recordName(8),
      status: 'too-large',
    },
  );
});

test('lists unreadable files in the summary, and exports the rest', async (t) => {
  const { folder, start } = exporterIn(t, { 'harness.log/a': '', logs: 'a file' });
  const path = join(folder, 'out', '诊断.zip');
  const result = await start({ chooseSavePath: async () => path }).export(STAGE);
  assert.deepEqual(describeDiagnosticsExport(result, 'en'), {
    ok: true,
    message: `Diagnostics saved to: ${path}`,
    tone: 'info',
  });
  const { logs, crashReports } = JSON.parse(
    String((await unpackArchive(readFileSync(path)))[0]?.text),
  );
  assert.deepEqual(logs, {
    desk: { file: 'harness.log', status: 'unreadable', error: 'EISDIR', lines: 0 },
    harnessStartup: { status: 'unreadable', error: 'ENOTDIR', files: [] },
  });
  assert.deepEqual(crashReports, { status: 'missing', included: 0, total: 0, files: [] });
});

test('shares one save dialog between simultaneous exports', async (t) => {
  const { start } = exporterIn(t, {});
  const answers = [Promise.withResolvers<undefined>(), Promise.withResolvers<undefined>()];
  let dialogCount = 0;
  const exporter = start({ chooseSavePath: async () => answers[dialogCount++]?.promise });
  const both = [exporter.export(STAGE), exporter.export({ entryPoint: 'help-menu' })];
  assert.equal(dialogCount, 1);
  answers[0]?.resolve(undefined);
  assert.deepEqual(await Promise.all(both), [{ status: 'cancelled' }, { status: 'cancelled' }]);
  const next = exporter.export(STAGE);
  answers[1]?.reject(new Error('no display'));
  const failure = describeDiagnosticsExport(await next, 'zh');
  assert.equal(failure.message, '诊断信息没有导出成功：保存窗口没能打开，请再试一次。');
  assert.equal(dialogCount, 2);
});

test('leaves the files of a read-only folder as they are', async (t) => {
  const { folder, log, start } = exporterIn(t, {});
  const out = join(folder, 'out');
  chmodSync(folder, 0o755);
  chmodSync(out, 0o555);
  const isRoot = process.geteuid?.() === 0;
  if (isRoot) process.seteuid?.(65534);
  const exporter = start({ chooseSavePath: async () => join(out, 'old.zip') });
  const result = await exporter.export(STAGE).finally(() => {
    if (isRoot) process.seteuid?.(0);
    chmodSync(out, 0o755);
  });
  assert.deepEqual(describeDiagnosticsExport(result, 'en'), {
    ok: false,
    message:
      'Diagnostics were not exported: could not save "old.zip". You do not have permission to write there. Choose another folder, such as Downloads.',
    tone: 'error',
  });
  assert.match(String(log), /failed while writing \(startup-failure-page\): EACCES/);
  assert.deepEqual(readdirSync(out), ['old.zip']);
  assert.equal(readText(out, 'old.zip'), 'old');
});
