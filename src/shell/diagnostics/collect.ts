import { basename, join } from 'node:path';
import type { EnvironmentName } from '../../common/brand.ts';
import { createDiagnosticRedactor, type Redaction } from '../../common/diagnostic-redactor.ts';
import { tailFile } from '../../common/file-tail.ts';
import { serialize } from '../../common/records.ts';
import type { HarnessSnapshot } from '../../harness/index.ts';
import type { StartupFailureCause } from '../startup-failure/failure-model.ts';
import { newestCrashReports, redactCrashReport } from './crash-records.ts';
import { newestStartupLogs } from './startup-logs.ts';
import type { ZipEntry } from './zip.ts';

/** Where the user started the export, and the state of the harness at that time. */
export interface DiagnosticsStage {
  readonly entryPoint: 'help-menu' | 'startup-failure-page';
  readonly failure?: Pick<StartupFailureCause, 'kind' | 'message'>;
  readonly runtimePhase?: HarnessSnapshot['phase'];
  readonly runtimeMessage?: string;
}

export interface DiagnosticsSources extends Redaction {
  readonly deskLogPath: string;
  /** Folder with the logs of the harness's starts. */
  readonly harnessLogDir: string;
  readonly crashReportDir: string;
  readonly versions: Readonly<Record<string, string | undefined>>;
  readonly environment: EnvironmentName;
}

const DESK_LOG_LINES = 400;
const STARTUP_LOG_LINES = 300;
const MAX_LINE_LENGTH = 4_000;

/**
 * Returns the files for the archive, the summary first. The summary lists sources that could not be
 * read.
 */
export async function collectDiagnostics(
  sources: DiagnosticsSources,
  stage: DiagnosticsStage,
  now: Date,
): Promise<readonly ZipEntry[]> {
  const { deskLogPath, harnessLogDir, crashReportDir, versions, environment } = sources;
  const redact = createDiagnosticRedactor(sources);
  const entries: ZipEntry[] = [];

  function addLog(path: string, count: number, name: string) {
    const { lines, ...outcome } = tailFile(path, count);
    if (outcome.status === 'ok') {
      // Long lines are cut after the redaction, because a part of a secret would not be recognized.
      const clean = redact(lines.join('\n')).split('\n');
      entries.push({
        name,
        text: `${clean.map((line) => line.slice(0, MAX_LINE_LENGTH)).join('\n')}\n`,
      });
    }
    return { ...outcome, lines: lines.length };
  }

  const desk = addLog(deskLogPath, DESK_LOG_LINES, 'desk.log');
  const { files: startupLogs, ...startupListing } = await newestStartupLogs(harnessLogDir);
  const startupFiles: object[] = [];
  for (const name of startupLogs) {
    const path = join(harnessLogDir, name);
    const { lines, ...outcome } = addLog(path, STARTUP_LOG_LINES, `harness-startup/${name}`);
    startupFiles.push({ name, ...outcome });
  }

  const { entries: records, total, ...crashListing } = await newestCrashReports(crashReportDir);
  const recordFiles: object[] = [];
  let included = 0;
  for (const record of records) {
    const { name, status } = record;
    recordFiles.push({ name, status, ...(status === 'unreadable' && { error: record.error }) });
    if (status !== 'ok') continue;
    included += 1;
    entries.push({ name: `crash-reports/${name}`, text: redactCrashReport(record.text, redact) });
  }

  const { entryPoint, failure, runtimePhase, runtimeMessage } = stage;
  const summary = {
    exportedAt: now.toISOString(),
    environment,
    versions,
    stage: {
      entryPoint,
      failure: failure && { kind: failure.kind, message: redact(failure.message) },
      runtimePhase,
      runtimeMessage: runtimeMessage && redact(runtimeMessage),
    },
    logs: {
      desk: { file: basename(deskLogPath), ...desk },
      harnessStartup: { ...startupListing, files: startupFiles },
    },
    crashReports: { ...crashListing, included, total, files: recordFiles },
    note: 'Log tails and the newest 10 local crash reports, redacted. Sessions, credential files and profile configuration are not included.',
  };
  return [{ name: 'summary.json', text: serialize(summary) }, ...entries];
}
