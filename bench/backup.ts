// Measures the first backup of a large home, for which the user has to wait once. The yardstick is
// the system's own copy command, until everything is on the disk.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensurePreUpgradeBackup } from '../src/harness/home/backup/upgrade-backup.ts';
import { median, printMeasurement } from './measurements.ts';

const KIB = 1024;
const MIB = 1024 * KIB;

export async function measureBackup(): Promise<void> {
  const userData = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const home = join(userData, 'harness');
  const copy = join(userData, 'copy');
  const copies: number[] = [];
  const backups: number[] = [];
  try {
    fillHome(home);
    for (let round = 0; round < 7; round += 1) {
      copies.push(
        await timeOf(() => {
          execFileSync('cp', ['-a', home, copy]);
          execFileSync('sync', ['--file-system', copy]);
        }),
      );
      rmSync(copy, { recursive: true });
      backups.push(await timeOf(() => ensurePreUpgradeBackup({ userData, note: () => {} })));
      rmSync(join(userData, 'harness.pre-0.2.2'), { recursive: true });
      rmSync(join(home, '.desktop-pre-upgrade-backup.json'));
    }
  } finally {
    rmSync(userData, { recursive: true, force: true });
  }
  const share = median(backups) / median(copies);
  printMeasurement(
    'first backup of 1 GiB',
    `${Math.round(share * 100)} % of the time of cp and sync`,
    'at most 125 %',
  );
}

/** Creates 1 GiB: half of it in small files, like conversations, and half in large ones. */
function fillHome(home: string): void {
  const content = Buffer.alloc(32 * MIB, 'conversation ');
  for (let folder = 0; folder < 80; folder += 1) {
    const path = join(home, 'sessions', String(folder));
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < 100; file += 1) {
      writeFileSync(join(path, String(file)), content.subarray(0, 64 * KIB));
    }
  }
  for (let file = 0; file < 16; file += 1) writeFileSync(join(home, `large-${file}`), content);
}

async function timeOf(act: () => unknown): Promise<number> {
  const began = performance.now();
  await act();
  return performance.now() - began;
}
