import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UpdateStatus } from './page-api.ts';
import { initialUpdateStatus, reduceUpdateStatus, type UpdateEvent } from './status.ts';

const idle = initialUpdateStatus('1.3.0');
const common = { currentVersion: '1.3.0', manual: true } as const;
const downloading: UpdateStatus = {
  ...common,
  phase: 'downloading',
  availableVersion: '1.4.0',
  percent: 40,
  total: 1000,
  transferred: 400,
  stalled: true,
};

test('keeps only the members that belong to the new phase', () => {
  const cases: readonly (readonly [string, UpdateStatus, UpdateEvent, UpdateStatus])[] = [
    [
      'progress without a total keeps the known one, and cannot pass it',
      downloading,
      { type: 'progress', percent: 99.96, transferred: 1200, bytesPerSecond: 2.5 },
      {
        ...common,
        phase: 'downloading',
        availableVersion: '1.4.0',
        percent: 100,
        total: 1000,
        transferred: 1000,
        bytesPerSecond: 3,
      },
    ],
    [
      'a download that begins takes the version along, and leaves out what is no number',
      { ...common, phase: 'available', availableVersion: '1.4.0' },
      { type: 'progress', percent: Number.NaN, transferred: -1, bytesPerSecond: Infinity },
      { ...common, phase: 'downloading', availableVersion: '1.4.0', percent: 0 },
    ],
    [
      'only a download stalls',
      { ...common, phase: 'available', availableVersion: '1.4.0' },
      { type: 'stalled' },
      { ...common, phase: 'available', availableVersion: '1.4.0' },
    ],
    [
      'a failure is visible to the waiting user',
      downloading,
      { type: 'error', code: 'download-failed' },
      { ...common, phase: 'error', code: 'download-failed' },
    ],
    [
      'a new check forgets the last failure',
      { ...common, phase: 'error', code: 'install-failed' },
      { type: 'check', manual: false },
      { ...common, phase: 'checking', manual: false },
    ],
    ['a reset ends the watching', downloading, { type: 'reset' }, idle],
  ];
  for (const [what, before, event, after] of cases) {
    assert.deepEqual(reduceUpdateStatus(before, event), after, what);
  }
});
