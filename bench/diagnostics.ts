// Measures the diagnostics archive with logs that were written to slow it down.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createDiagnosticsExporter } from '../src/shell/diagnostics/exporter.ts';
import { median, printMeasurement } from './measurements.ts';

const HOSTILE = ['token="', 'token=a ', 'a.', 'eyJ-', 'bearer ', 'authorization: a="', '://a:'];
const LINE_LENGTH = 4_000;

export async function measureDiagnostics(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-diagnostics-'));
  const logs = join(folder, 'logs');
  mkdirSync(logs);
  const text = Array.from({ length: 400 }, (_, index) => {
    const piece = HOSTILE[index % HOSTILE.length] ?? '';
    return `${piece.repeat(LINE_LENGTH / piece.length)}\n`;
  }).join('');
  for (const name of ['harness.log', ...[1, 2, 3].map((count) => `logs/startup-${count}.log`)]) {
    writeFileSync(join(folder, name), text);
  }
  const exporter = createDiagnosticsExporter({
    productName: 'bench',
    sources: () => ({
      deskLogPath: join(folder, 'harness.log'),
      harnessLogDir: logs,
      crashReportDir: join(folder, 'outbox'),
      versions: {},
      environment: 'development',
      secrets: Array.from({ length: 12 }, (_, index) => `a-secret-of-the-run-${index}`),
      homeDir: '/home/ann',
    }),
    chooseSavePath: async (name) => join(folder, name),
    log() {},
  });
  try {
    const times: number[] = [];
    for (let round = 0; round < 5; round += 1) {
      const began = performance.now();
      const { status } = await exporter.export({ entryPoint: 'help-menu' });
      if (status !== 'saved') throw new Error(`The export was not saved but ${status}.`);
      times.push(performance.now() - began);
    }
    const figure = `${Math.round(median(times))} ms`;
    printMeasurement('export of 1,300 bad lines', figure, 'less than 1000 ms');
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
