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
import type { AutomationMigrationNotice } from '../channels.ts';
import type { CoreServices } from '../core-services.ts';
import { launchRootPath, ravkHomePath } from '../paths.ts';
import { locateInstallation } from '../process/installation.ts';
import { classifyRuntimeFailure } from '../startup-failure/failure-model.ts';
import type { StartupFailure } from '../startup-failure/startup-failure.ts';
import type { WebImport } from '../web-import/web-import.ts';
import { splashPage } from '../window/window-content.ts';
import { maintainHarnessHome } from './home-maintenance.ts';
import { smokeLaunchUrlFile, writeSmokeLaunchUrl } from './smoke-file.ts';

export interface LaunchOptions {
  /** Behind the sign-in page, which has the window, and not stopped by the sign-in wall. */
  readonly background?: boolean;
}

/** The one harness, from the wish for it to its end. */
export interface Harness {
  snapshot(): HarnessSnapshot;
  /** The running harness's address; only then does what listens there belong to us. */
  readonly url: string | undefined;
  /** For whoever has something to ask of it. */
  readonly access: HarnessAccess;
  /** Every secret between the app and its harnesses in this run. */
  secrets(): readonly string[];
  /** As the latest launch left it. */
  readonly automationMigration: AutomationMigrationNotice;
  /** Told whenever the harness is in another phase of its life. */
  onPhase(listener: (phase: HarnessSnapshot['phase']) => void): Unsubscribe;
  onAutomation(listener: (notification: AutomationNotification) => void): Unsubscribe;
  onQuestion(listener: (notification: QuestionNotification) => void): Unsubscribe;
  /** Adds a function that is called at every start of the harness, and returns the servers that it may use. */
  addServices(services: () => HarnessServices): void;
  /** The harness and the app's own servers, as far as they run: nothing that a web page may reach. */
  serviceUrls(): readonly string[];

  /** The only way to a running harness. One launch at a time: a later caller joins the one that runs. */
  launch(options?: LaunchOptions): Promise<void>;
  /**
   * The same for a person who asked for it, and who is told when it cannot even begin. A failure page
   * that is up has served.
   */
  restart(): Promise<void>;
  /** Ends the harness, and a launch that is on its way to one. */
  stop(): Promise<void>;

  /** A launch for somebody who is not signed in yet, remembered so that it can be abandoned. */
  prewarm(): Promise<void>;
  /** Gives the remembered launch to the sign-in that waits for it. */
  takePrewarm(): Promise<void> | undefined;
  /** The failure page's retry while nobody is signed in. */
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
  /** The one launch that runs, whoever asked for it. */
  let current: Promise<void> | undefined;
  /** The background launch of somebody who is not signed in yet. */
  let prewarmed: Promise<void> | undefined;
  /** Fired when nobody wants the launch that runs any more. */
  let abandoned = new AbortController();
  let automationMigration: AutomationMigrationNotice = { retryPending: false };
  // A launch that is on its way may have a question open.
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
    // Until the new harness is ready, the old one may still look so.
    if (!background) windowContent.put('launch', splashPage(core, 'starting'));
    return current;
  }

  async function runLaunch(background: boolean): Promise<void> {
    runtime.beginLaunch(background ? 'web profile (pre-warm)' : 'web profile');
    await runtime.stop();
    if (mustStandDown(background)) return;

    log('[desktop] previous Harness stopped; starting profile maintenance');
    const home = await maintainHarnessHome(core, webImport, {
      background,
      signal: abandoned.signal,
    });
    automationMigration = home.automationMigration;
    if (mustStandDown(background)) return;
    if (home.refusal !== undefined) {
      runtime.refuseLaunch(home.refusal);
      return;
    }
    log('[desktop] profile maintenance done');
    core.desktopStorageManager.switchProfile(webProfilePath(ravkHomePath(core)));
    // While the app starts, its services may not be ready yet. The harness gets their addresses.
    await Promise.race([core.servicesReady.promise, once(abandoned.signal, 'abort')]);
    if (mustStandDown(background)) return;
    await runtime.start(launchRootPath(core));
  }

  /** Whether a launch has to end before it starts a harness that nobody wants any more. */
  function mustStandDown(background: boolean): boolean {
    return core.quitting() || abandoned.signal.aborted || (!background && !wall.admitted);
  }

  function prewarm(): Promise<void> {
    prewarmed = launch({ background: true });
    return prewarmed;
  }

  /**
   * The first stop ends a harness that runs or starts; the launch then stands down at its next check.
   * The second ends whatever it had started before it noticed.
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
      fetch: core.platform.fetch,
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
        // Only now, or the window would go back to the old harness.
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
