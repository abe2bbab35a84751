import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractFailureCause, formatExitCode } from './failure-cause.ts';
import { extractLaunchToken } from './launch-line.ts';
import { createLineReader } from './line-reader.ts';
import { parsePluginStartupFailures } from './plugin-failures.ts';
import { PLUGIN_FAILURE_PREFIX } from './wire.ts';

test('returns complete lines, however the output was split', () => {
  const lines: string[] = [];
  const reader = createLineReader((line) => lines.push(line));
  for (const byte of Buffer.from('grüße 你好\r\n\n第二行\nrest é')) reader.write(Buffer.of(byte));
  assert.deepEqual(lines, ['grüße 你好', '第二行']);
  assert.equal(reader.rest(), 'rest é');
});

test('limits the length of a line without an end', () => {
  const lines: string[] = [];
  const reader = createLineReader((line) => lines.push(line));
  for (let chunk = 0; chunk < 100; chunk += 1) reader.write(Buffer.alloc(50_000, 'x'));
  reader.write(Buffer.from('\r\nnext\n'));
  assert.equal(lines[0]?.length, 4 * 1024 * 1024);
  assert.deepEqual(lines.slice(1), ['next']);
});

test('reads the launch token only from the launch line', () => {
  const cases: readonly (readonly [string, string | undefined])[] = [
    ['ravk web: http://127.0.0.1:43130/?token=AbC123', 'AbC123'],
    ['[info] ravk web:http://localhost:1/?a=1&token=x#top then more', 'x'],
    ['ravk web: http://127.0.0.1:43130/?token=', undefined],
    ['ravk web: not-an-address?token=x', undefined],
    ['bravk web: http://127.0.0.1:43130/?token=x', undefined],
  ];
  for (const [line, token] of cases) assert.equal(extractLaunchToken(line), token, line);
});

test('finds the best explanation for a failure in the output of the latest launch', () => {
  const dump = `error ${'x'.repeat(200)}`;
  const cases: readonly (readonly [readonly string[], string | undefined])[] = [
    [['uncaught exception: Error: boom', 'RAVK entry failed: port taken '], 'port taken'],
    [['cannot read a', 'unhandled rejection: Error: b', 'Failed c'], 'Error: b'],
    [['Failed first', 'error: second', 'terrorist', dump], 'error: second'],
    [['[harness-log] error of a record', 'goodbye'], 'goodbye'],
    [['hello', dump], undefined],
    [[], undefined],
  ];
  for (const [output, cause] of cases) {
    const log = [
      '[stderr] RAVK entry failed: of the launch before',
      '[desktop] starting 2026-01-01T00:00:00.000Z',
      '[stdout] error on the other stream',
      ...output.map((line) => `[stderr] ${line}`),
    ];
    assert.equal(extractFailureCause(log), cause);
  }
});

test('formats signed and unsigned exit codes alike', () => {
  assert.equal(formatExitCode(-1), 'exit code -1 (0xFFFFFFFF)');
  const crashpad = 'exit code 4294930435 (0xFFFF7003, Crashpad handler unavailable)';
  assert.equal(formatExitCode(4294930435), crashpad);
  assert.equal(formatExitCode(4294930435 - 2 ** 32), crashpad);
});

test('accepts a report of failed plugins only if all of it is valid', () => {
  const failure = { phase: 'apply', entryId: 'p1', module: '', chain: ['root'], message: 'boom' };
  const full = {
    ...failure,
    package: { name: 'p1', version: '1.0.0', dir: '/x' },
    code: 'E1',
    missingServices: ['db'],
  };
  const report = (failures: unknown, version: unknown = 1) =>
    `${PLUGIN_FAILURE_PREFIX}${JSON.stringify({ version, failures })}`;
  const withExtras = { ...full, extra: 1, package: { ...full.package, extra: 1 } };
  assert.deepEqual(parsePluginStartupFailures(report([failure, withExtras])), [failure, full]);
  const refused = [
    report([]),
    report([failure], '1'),
    report([failure, { ...failure, entryId: '' }]),
    report([{ ...failure, phase: 'dispose' }]),
    report([{ ...failure, chain: [1] }]),
    report([{ ...failure, package: { version: '1' } }]),
    ` ${report([failure])}`,
    `${PLUGIN_FAILURE_PREFIX}{`,
  ];
  for (const line of refused) assert.equal(parsePluginStartupFailures(line), undefined, line);
});
