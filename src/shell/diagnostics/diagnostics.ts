import { homedir, release, type } from 'node:os';
import { join } from 'node:path';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import type { AppServices } from '../app-services.ts';
import { crashReportDirectory } from '../crash/crash-report.ts';
import { showProblem } from '../errors.ts';
import type { ActionOutcome } from '../page-api.ts';
import { deskLogFilePath, ravkHomePath } from '../paths.ts';
import { bundledHarnessVersion } from '../process/installation.ts';
import type { StartupFailureCause } from '../startup-failure/failure-model.ts';
import { failureTexts } from '../texts.ts';
import type { DiagnosticsSources } from './collect.ts';
import { createDiagnosticsExporter, type DiagnosticsExportResult } from './exporter.ts';
import { describeDiagnosticsExport } from './texts.ts';

/** Exports an archive with diagnostics that the user can send to support. */
export interface Diagnostics {
  /** Exports the diagnostics and returns the message for the startup failure page. */
  exportFromFailurePage(cause: StartupFailureCause): Promise<ActionOutcome>;
  /**
   * Exports the diagnostics from the menu. Shows the archive in its folder, or the reason if there
   * is none.
   */
  exportDiagnosticsFromMenu(): Promise<void>;
}

export function createDiagnostics(services: AppServices): Diagnostics {
  const { platform } = services;
  const exporter = createDiagnosticsExporter({
    productName: BRAND_SHORT_NAME,
    sources: () => diagnosticsSources(services),
    chooseSavePath: (fileName) => {
      const title = failureTexts.exportDiagnostics[services.locale()];
      const suggestion = join(platform.application.path('downloads'), fileName);
      const filter = { name: 'Zip', ending: 'zip' };
      return platform.dialogs.pickSavePath({ title, suggestion, filter }, services.window.current);
    },
    log: services.log,
  });

  let exportingFromMenu = false;

  const describe = (result: DiagnosticsExportResult) =>
    describeDiagnosticsExport(result, services.locale());

  return Object.freeze<Diagnostics>({
    async exportFromFailurePage({ kind, message }) {
      const result = await exporter.export({
        entryPoint: 'startup-failure-page',
        failure: { kind, message },
        runtimePhase: services.harness.snapshot().phase,
      });
      return describe(result);
    },
    async exportDiagnosticsFromMenu() {
      // Two clicks show only one message.
      if (exportingFromMenu) return;
      exportingFromMenu = true;
      const { phase, message } = services.harness.snapshot();
      const result = await exporter.export({
        entryPoint: 'help-menu',
        runtimePhase: phase,
        runtimeMessage: message,
      });
      exportingFromMenu = false;
      // Shows the archive's path if no file manager can open its folder.
      if (result.status === 'saved' && !(await platform.revealPath(result.path))) return;
      const outcomeMessage = describe(result).message;
      if (outcomeMessage)
        await showProblem(services, outcomeMessage, { owner: services.window.current });
    },
  });
}

function diagnosticsSources(services: AppServices): DiagnosticsSources {
  const { platform, environment, harness, account, userData } = services;
  const { application } = platform;
  return {
    deskLogPath: deskLogFilePath(services),
    harnessLogDir: join(ravkHomePath(services), 'logs'),
    crashReportDir: crashReportDirectory(userData),
    versions: {
      desk: application.version,
      harness: bundledHarnessVersion(application.directory),
      node: process.versions.node,
      v8: process.versions.v8,
      os: `${type()} ${release()}`,
      platform: process.platform,
      arch: process.arch,
    },
    environment: environment.name,
    secrets: [...harness.secrets(), ...account.secrets()],
    homeDir: homedir(),
  };
}
