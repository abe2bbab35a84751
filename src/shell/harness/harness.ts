import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { describeError } from '../../common/errors.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import {
  type AutomationNotification,
  type HarnessAccess,
  HarnessRuntime,
  type HarnessRuntimeOptions,
  type HarnessServices,
  type HarnessSnapshot,
  harnessHostExecutable,
  prewarmShellEnvironment,
  type QuestionNotification,
  serverUrls,
  webProfilePath,
} from '../../harness/index.ts';
import type { CoreServices } from '../core-services.ts';
import type { AutomationMigrationNotice } from '../page-api.ts';
import { launchRootPath, ravkHomePath } from '../paths.ts';
import { locateInstallation } from '../process/installation.ts';
import { classifyRuntimeFailure } from '../startup-failure/failure-model.ts';
import type { StartupFailure } from '../startup-failure/startup-failure.ts';
import type { WebImport } from '../web-import/web-import.ts';
import { splashPage } from '../window/window-content.ts';
import { maintainHarnessHome } from './home-maintenance.ts';
import { smokeLaunchUrlFile, writeSmokeLaunchUrl } from './smoke-file.ts';

export interface LaunchOptions {
  /**
   * True for a launch while the sign-in page is open. It shows no page and ignores the sign-in
   * wall.
   */
  readonly background?: boolean;
}

/** Launches and stops the one harness process. */
export interface Harness {
  snapshot(): HarnessSnapshot;
  /**
   * Address of the running harness. Undefined otherwise, because another program may listen there.
   */
  readonly url: string | undefined;
  /** Connection data for requests to the harness. */
  readonly access: HarnessAccess;
  /** Returns all secrets that the app and its harnesses have shared in this run. */
  secrets(): readonly string[];
  /** State of the automations' migration after the latest launch. */
  readonly automationMigration: AutomationMigrationNotice;
  /** Called when the harness enters another phase. */
  onPhase(listener: (phase: HarnessSnapshot['phase']) => void): Unsubscribe;
  onAutomation(listener: (notification: AutomationNotification) => void): Unsubscribe;
  onQuestion(listener: (notification: QuestionNotification) => void): Unsubscribe;
  /**
   * Adds a function that returns servers which the harness may use. It is called at every start of
   * the harness, and whenever the addresses are needed that no web page may reach.
   */
  addServices(services: () => HarnessServices): void;
  /**
   * Returns the addresses of the harness and of the app's own servers. No web page may reach them.
   */
  serviceUrls(): readonly string[];

  /** Launches the harness. Returns the current launch if there is one. */
  launch(options?: LaunchOptions): Promise<void>;
  /**
   * Launches the harness because the user asked for it. Closes an open startup failure page, and
   * opens one if the launch fails.
   */
  restart(): Promise<void>;
  /** Ends the harness, and cancels the current launch. */
  stop(): Promise<void>;

  /**
   * Launches the harness while the user signs in. The launch is remembered until `takePrewarm` or
   * `stop`.
   */
  prewarm(): Promise<void>;
  /** Returns the launch that `prewarm` started, and forgets it. */
  takePrewarm(): Promise<void> | undefined;
  /**
   * Launches the harness again when a user who is not signed in presses "retry" on the failure
   * page.
   */
  relaunchBehindTheWall(): Promise<void>;
}

export function createHarness(
  core: CoreServices,
  { webImport, failure }: { readonly webImport: WebImport; readonly failure: StartupFailure },
): Harness {
  const { wall, windowContent, log } = core;
  const providers: (() => HarnessServices)[] = [];
  const services = (): HarnessServices =>
    Object.assign({}, ...providers.map((provided) => provided()));
  const listenerFailed = (error: unknown) =>
    log(`[desktop] a harness listener failed: ${describeError(error)}`);
  const phaseChanged = createSignal<[HarnessSnapshot['phase']]>(listenerFailed);
  const automation = createSignal<[AutomationNotification]>(listenerFailed);
  const question = createSignal<[QuestionNotification]>(listenerFailed);
  const runtime = createRuntime(core, {
    services,
    onChanged,
    onAutomationNotification: automation.emit,
    onQuestionNotification: question.emit,
  });
  /** The current launch, requested by the user or by the app itself. */
  let current: Promise<void> | undefined;
  /** The launch that `prewarm` started. */
  let prewarmed: Promise<void> | undefined;
  /** Aborted when `stop` cancels the current launch. */
  let abandoned = new AbortController();
  let automationMigration: AutomationMigrationNotice = { retryPending: false };
  // A launch can be waiting for the user's answer to the import question.
  core.quitSteps.parallel.push(webImport.stop, stop);

  function onChanged(snapshot: HarnessSnapshot): void {
    const { phase, url, authToken } = snapshot;
    const { launchAttemptId } = runtime;
    core.crashCapture?.runtimeChanged(snapshot, () => runtime.flushLog(), launchAttemptId);
    phaseChanged.emit(phase);
    if (phase === 'failed') failure.show(classifyRuntimeFailure(snapshot));
    if (phase !== 'ready' || !url) return;
    const smokeFile = smokeLaunchUrlFile(process.env, core.environment.name);
    if (smokeFile && authToken) writeSmokeLaunchUrl(smokeFile, url, authToken, log);
    windowContent.clear('launch');
  }

  function launch({ background = false }: LaunchOptions = {}): Promise<void> {
    if (!background && !wall.allows('start Harness')) return Promise.resolve();
    if (!current) {
      abandoned = new AbortController();
      current = runLaunch(background).finally(() => {
        current = undefined;
        windowContent.clear('launch');
      });
    }
    // The previous harness may still count as ready until the new one has started.
    if (!background) windowContent.put('launch', splashPage(core, 'starting'));
    return current;
  }

  async function runLaunch(background: boolean): Promise<void> {
    runtime.beginLaunch(background ? 'web profile (pre-warm)' : 'web profile');
    await runtime.stop();
    if (isLaunchObsolete(background)) return;

    log('[desktop] previous Harness stopped; starting profile maintenance');
    const home = await maintainHarnessHome(core, webImport, {
      background,
      signal: abandoned.signal,
    });
    automationMigration = home.automationMigration;
    if (isLaunchObsolete(background)) return;
    if (home.refusal !== undefined) {
      runtime.refuseLaunch(home.refusal);
      return;
    }
    log('[desktop] profile maintenance done');
    core.desktopStorageManager.switchProfile(webProfilePath(ravkHomePath(core)));
    // While the app starts, its services may not be ready yet. The harness gets their addresses.
    await Promise.race([core.servicesReady.promise, once(abandoned.signal, 'abort')]);
    if (isLaunchObsolete(background)) return;
    await runtime.start(launchRootPath(core));
  }

  /** Returns true if the launch was cancelled or the user is no longer signed in. */
  function isLaunchObsolete(background: boolean): boolean {
    return core.quitting() || abandoned.signal.aborted || (!background && !wall.admitted);
  }

  function prewarm(): Promise<void> {
    prewarmed = launch({ background: true });
    return prewarmed;
  }

  /**
   * Stops twice: the first call ends the current harness, the second one that the cancelled launch
   * may have started meanwhile.
   */
  async function stop(): Promise<void> {
    if (prewarmed) {
      prewarmed = undefined;
      log('[desktop] stopping the pre-warmed Harness');
    }
    const launching = current;
    abandoned.abort();
    await runtime.stop();
    if (!launching) return;
    await launching.catch(() => {});
    await runtime.stop();
  }

  function runningUrl(): string | undefined {
    const { phase, url } = runtime.snapshot();
    return phase === 'ready' ? url : undefined;
  }

  return Object.freeze<Harness>({
    snapshot: () => runtime.snapshot(),
    get url() {
      return runningUrl();
    },
    access: {
      request: core.platform.request,
      harnessUrl: runningUrl,
      authToken: () => runtime.snapshot().authToken,
    },
    secrets: () => runtime.secrets(),
    get automationMigration() {
      return automationMigration;
    },
    onPhase: phaseChanged.subscribe,
    onAutomation: automation.subscribe,
    onQuestion: question.subscribe,
    addServices: (services) => void providers.push(services),
    serviceUrls() {
      const { url } = runtime.snapshot();
      return [...(url ? [url] : []), ...serverUrls(services())];
    },
    launch,
    async restart() {
      await core.servicesReady.promise;
      try {
        const launched = launch();
        // Not earlier, or the window would show the previous harness again.
        if (wall.admitted) failure.dismiss();
        await launched;
      } catch (error) {
        const message = describeError(error);
        log(`[desktop] launch failed: ${message}`);
        const { logs } = runtime.snapshot();
        failure.show({ kind: 'unknown', message, logs });
      }
    },
    stop,
    prewarm,
    takePrewarm() {
      const operation = prewarmed;
      prewarmed = undefined;
      return operation;
    },
    async relaunchBehindTheWall() {
      const operation = prewarm();
      await operation;
      if (prewarmed === operation) prewarmed = undefined;
    },
  });
}

function createRuntime(
  core: CoreServices,
  options: Pick<
    HarnessRuntimeOptions,
    'services' | 'onChanged' | 'onAutomationNotification' | 'onQuestionNotification'
  >,
): HarnessRuntime {
  const { platform, environment, logFile, quitting } = core;
  const { application, realSystem } = platform;
  const { nodeExecutablePath, ...installation } = locateInstallation(platform);
  return new HarnessRuntime({
    ...installation,
    ...options,
    hostExecutablePath: harnessHostExecutable(
      realSystem,
      nodeExecutablePath,
      application.executablePath,
    ),
    ravkHome: ravkHomePath(core),
    log: logFile,
    preferredPort: environment.identity.ports.harness,
    shellEnvironment: prewarmShellEnvironment,
    mayStart: () => !quitting(),
    launchProcess: spawn,
  });
}
