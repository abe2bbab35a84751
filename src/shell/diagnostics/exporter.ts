import { basename } from 'node:path';
import { describeError, errorCode } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import {
  type DiagnosticsProblem,
  diagnosticsFileName,
  writeAtomically,
  writeProblem,
} from './archive-file.ts';
import { collectDiagnostics, type DiagnosticsSources, type DiagnosticsStage } from './collect.ts';
import { createZip } from './zip.ts';

export type DiagnosticsExportResult =
  | { readonly status: 'saved'; readonly path: string }
  | { readonly status: 'cancelled' }
  | {
      readonly status: 'failed';
      readonly problem: DiagnosticsProblem;
      /** Undefined if the save dialog itself failed. */
      readonly fileName?: string;
      /** Error code, if `problem` is "other". */
      readonly code?: string | undefined;
    };

export interface DiagnosticsExporterHost {
  /** First part of the archive's file name. */
  readonly productName: string;
  /** Called for each export, because secrets change while the app runs. */
  sources(): DiagnosticsSources;
  /** Returns undefined if the user cancelled. */
  chooseSavePath(fileName: string): Promise<string | undefined>;
  readonly log: Log;
  now?(): Date;
}

export interface DiagnosticsExporter {
  /** Exports the diagnostics. Returns the current export if there is one. Never rejects. */
  export(stage: DiagnosticsStage): Promise<DiagnosticsExportResult>;
}

export function createDiagnosticsExporter(host: DiagnosticsExporterHost): DiagnosticsExporter {
  const { productName, log, now = () => new Date() } = host;
  let running: Promise<DiagnosticsExportResult> | undefined;

  async function run(stage: DiagnosticsStage): Promise<DiagnosticsExportResult> {
    const time = now();
    let path: string | undefined;
    try {
      path = await host.chooseSavePath(diagnosticsFileName(productName, time));
    } catch (error) {
      log(`[desktop] diagnostics export failed at the save dialog: ${describeError(error)}`);
      return { status: 'failed', problem: 'dialog' };
    }
    const { entryPoint } = stage;
    if (!path) {
      log(`[desktop] diagnostics export cancelled (${entryPoint})`);
      return { status: 'cancelled' };
    }
    try {
      const entries = await collectDiagnostics(host.sources(), stage, time);
      await writeAtomically(path, await createZip(entries, time));
      const names = entries.map(({ name }) => name).join(', ');
      log(`[desktop] diagnostics exported (${entryPoint}): ${names}`);
      return { status: 'saved', path };
    } catch (error) {
      const code = errorCode(error);
      const message = describeError(error);
      const reason = code && !message.includes(code) ? `${code}: ${message}` : message;
      log(`[desktop] diagnostics export failed while writing (${entryPoint}): ${reason}`);
      const problem = writeProblem(code);
      const fileName = basename(path);
      return { status: 'failed', problem, fileName, ...(problem === 'other' && { code }) };
    }
  }

  return Object.freeze({
    export(stage: DiagnosticsStage) {
      running ??= run(stage).finally(() => {
        running = undefined;
      });
      return running;
    },
  });
}
