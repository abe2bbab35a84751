import { describeWithStack, errorClassOf } from '../../common/errors.ts';
import { describePageUrl } from '../../common/page-address.ts';
import type { HarnessSnapshot } from '../../harness/index.ts';
import type { Application, LostProcess, Platform } from '../../platform/index.ts';
import { deskLogFilePath } from '../paths.ts';
import { desktopServiceStateDir } from './crash-report.ts';
import { DesktopService } from './desktop-service.ts';

/** Writes down the crashes of an installed app, so that a person can hand them to support. */
export interface CrashCapture {
  /** On every change of the harness; `attempt` counts its starts. */
  runtimeChanged(snapshot: HarnessSnapshot, flushLog: () => Promise<void>, attempt: number): void;
  startupFailed(error: unknown): void;
  /** The process ends now, and nothing is wrong. Every quit request says so by itself. */
  markCleanExit(): void;
}

/** No reason to think of a crash. */
const EXPECTED_ENDS = ['clean-exit', 'killed'];

/** A run from the sources has none, and neither has one that can keep nothing. */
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
      // An error's message may say what nobody is to read.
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

  /** What goes wrong here must not harm the app. */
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
  // Watched only: whoever handles the error does so as ever.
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
      // A refused backup ends a launch before it is one, and the harness before it went well.
      const crashed = wasReady && failureReason !== 'backup-refused';
      const capture = () => service.capture(crashed ? 'harness-crash' : 'startup-failure', message);
      // With the harness's last words.
      void flushLog()
        .catch(onError)
        .then(() => guarded(capture));
    },
    startupFailed: (error) =>
      guarded(() => service.capture('startup-failure', describeWithStack(error))),
    markCleanExit,
  });
}
