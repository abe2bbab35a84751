import { describeWithStack, errorClassOf } from '../../common/errors.ts';
import { describePageUrl } from '../../common/page-address.ts';
import type { HarnessSnapshot } from '../../harness/index.ts';
import type { Application, LostProcess, Platform } from '../../platform/index.ts';
import { deskLogFilePath } from '../paths.ts';
import { desktopServiceStateDir } from './crash-report.ts';
import { DesktopService } from './desktop-service.ts';

/** Records the crashes of an installed app, so that the user can send them to support. */
export interface CrashCapture {
  /** Call for each change of the harness's state. `attempt` is the number of its start. */
  runtimeChanged(snapshot: HarnessSnapshot, flushLog: () => Promise<void>, attempt: number): void;
  startupFailed(error: unknown): void;
  /** Call before the process ends as intended. A quit request does this by itself. */
  markCleanExit(): void;
}

/** Reasons for the end of a process that are not crashes. */
const EXPECTED_ENDS = ['clean-exit', 'killed'];

/** Returns undefined for a development build, and if nothing can be saved. */
export function initializeDesktopService(platform: Platform): CrashCapture | undefined {
  const { application, presentedSystem } = platform;
  // Crash records exist for macOS and Windows only.
  if (!application.packaged || presentedSystem === 'linux') return undefined;
  try {
    const service = new DesktopService({
      stateDir: desktopServiceStateDir(application.path('userData')),
      logPath: deskLogFilePath({ platform }),
      version: application.version,
      platform: presentedSystem,
      arch: process.arch,
    });
    return attachDiagnostics({
      application,
      service,
      processEvents: process,
      // Logs only the error's class, because its message may contain private data.
      onError: (error) => console.error(`[desktop-service] ${errorClassOf(error)}`),
    });
  } catch (error) {
    console.error(`[desktop-service] initialization failed: ${errorClassOf(error)}`);
    return undefined;
  }
}

export function attachDiagnostics({
  application,
  service,
  processEvents,
  onError,
}: {
  readonly application: Pick<Application, 'onProcessLost' | 'onQuitRequested'>;
  readonly service: DesktopService;
  readonly processEvents: Pick<NodeJS.EventEmitter, 'on'>;
  readonly onError: (error: unknown) => void;
}): CrashCapture {
  let previousPhase: HarnessSnapshot['phase'] | undefined;
  let previousAttempt = -1;
  let wasReady = false;

  /** Errors in the crash records must not harm the app. */
  function guarded(work: () => void): void {
    try {
      work();
    } catch (error) {
      onError(error);
    }
  }

  function captureLoss(loss: LostProcess): void {
    if (EXPECTED_ENDS.includes(loss.reason)) return;
    const details = `reason=${loss.reason} exitCode=${loss.exitCode}`;
    if (loss.type === 'graphics') service.capture('gpu-crash', details);
    else {
      const address = describePageUrl(loss.address, { guest: loss.guest });
      service.capture('renderer-crash', `${details} ${address}`.trim());
    }
  }

  const markCleanExit = () => guarded(() => service.markCleanExit());

  guarded(() => service.beginSession());
  // Only observes the error. Its usual handler still runs.
  processEvents.on('uncaughtExceptionMonitor', (error) =>
    guarded(() => service.captureFatal(error)),
  );
  application.onProcessLost((loss) => guarded(() => captureLoss(loss)));
  application.onQuitRequested(markCleanExit);

  return Object.freeze<CrashCapture>({
    runtimeChanged({ phase, failureReason, message }, flushLog, attempt) {
      const isNew = previousPhase !== phase || previousAttempt !== attempt;
      if (previousAttempt !== attempt || phase === 'starting') wasReady = false;
      if (phase === 'ready') wasReady = true;
      previousPhase = phase;
      previousAttempt = attempt;
      if (phase !== 'failed' || !isNew) return;
      // A refused backup is not a crash of the harness that ran before.
      const crashed = wasReady && failureReason !== 'backup-refused';
      const capture = () => service.capture(crashed ? 'harness-crash' : 'startup-failure', message);
      // The record includes the harness's last output.
      void flushLog()
        .catch(onError)
        .then(() => guarded(capture));
    },
    startupFailed: (error) =>
      guarded(() => service.capture('startup-failure', describeWithStack(error))),
    markCleanExit,
  });
}
