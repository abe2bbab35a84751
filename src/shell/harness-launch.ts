import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { describeError } from '../common/errors.ts';
import { createSignal, type Unsubscribe } from '../common/signal.ts';
import {
  HarnessRuntime,
  type HarnessServices,
  type HarnessSnapshot,
  harnessHostExecutable,
  prewarmShellEnvironment,
  serverUrls,
  webProfilePath,
} from '../harness/index.ts';
import type { AutomationMigrationNotice } from './channels.ts';
import type { AppContext } from './context.ts';
import { showUnexpectedError } from './errors.ts';
import { maintainHome } from './home-upkeep.ts';
import { locateInstallation } from './installation.ts';
import { ravkHomePath } from './preferences.ts';
import { smokeLaunchUrlFile, writeSmokeLaunchUrl } from './smoke-file.ts';
import { classifyRuntimeFailure } from './startup-failure.ts';

export interface LaunchOptions {
  /** Behind the sign-in page: no splash, and not stopped by the sign-in wall. */
  readonly background?: boolean;
}

/** The one harness, from the wish for it to its end. */
export interface HarnessLaunch {
  snapshot(): HarnessSnapshot;
  /** The running harness's address; only then does what listens there belong to us. */
  readonly url: string | undefined;
  /** Writes to harness.log. */
  note(line: string): void;
  flushLog(): Promise<void>;
  /** Every secret between the app and its harnesses in this run. */
  secrets(): readonly string[];
  /** As the latest launch left it. */
  readonly automationMigration: AutomationMigrationNotice;
  /** Told whenever the harness is in another phase of its life. */
  onPhase(listener: (phase: HarnessSnapshot['phase']) => void): Unsubscribe;
  /** Asked at every start for what the harness is told of the app. */
  provide(services: () => HarnessServices): void;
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

/** Where the harness works. */
export function launchRootPath({ platform }: Pick<AppContext, 'platform'>): string {
  return join(platform.application.path('userData'), 'launch-root');
}

export function deskLogFilePath({ platform }: Pick<AppContext, 'platform'>): string {
  return join(platform.application.path('logs'), 'harness.log');
}

export function createHarnessLaunch(app: AppContext): HarnessLaunch {
  const providers: (() => HarnessServices)[] = [];
  const services = (): HarnessServices =>
    Object.assign({}, ...providers.map((provided) => provided()));
  const phaseChanged = createSignal<[HarnessSnapshot['phase']]>((error) =>
    app.log(`[desktop] a harness listener failed: ${describeError(error)}`),
  );
  const runtime = createRuntime(app, services, phaseChanged.emit);
  /** The one launch that runs, whoever asked for it. */
  let current: Promise<void> | undefined;
  /** The background launch of somebody who is not signed in yet. */
  let prewarmed: Promise<void> | undefined;
  /** Fired when nobody wants the launch that runs any more. */
  let abandoned = new AbortController();
  let automationMigration: AutomationMigrationNotice = { retryPending: false };

  function launch({ background = false }: LaunchOptions = {}): Promise<void> {
    if (!background && !app.account.wall.allows('start Harness')) return Promise.resolve();
    if (!current) {
      abandoned = new AbortController();
      current = runLaunch(background).finally(() => {
        current = undefined;
      });
    }
    return current;
  }

  async function runLaunch(background: boolean): Promise<void> {
    runtime.beginLaunch(background ? 'web profile (pre-warm)' : 'web profile');
    if (!background) {
      await app.window.showSplash();
      // Without a browser it comes later.
      if (app.window.current) app.log('[desktop] splash shown');
    }
    await runtime.stop();
    if (mustStandDown(background)) return;

    app.log('[desktop] previous Harness stopped; starting profile maintenance');
    const home = await maintainHome(app, { background, signal: abandoned.signal });
    automationMigration = home.automationMigration;
    if (mustStandDown(background)) return;
    if (home.refusal !== undefined) {
      runtime.refuseLaunch(home.refusal);
      return;
    }
    app.log('[desktop] profile maintenance done');
    app.desktopStorageManager.switchProfile(webProfilePath(ravkHomePath(app)));
    await runtime.start(launchRootPath(app));
  }

  /** Whether a launch has to end before it starts a harness that nobody wants any more. */
  function mustStandDown(background: boolean): boolean {
    return app.quitting || abandoned.signal.aborted || (!background && !app.account.wall.admitted);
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
      app.log('[desktop] stopping the pre-warmed Harness');
    }
    const launching = current;
    abandoned.abort();
    await runtime.stop();
    if (!launching) return;
    await launching.catch(() => {});
    await runtime.stop();
  }

  return Object.freeze<HarnessLaunch>({
    snapshot: () => runtime.snapshot(),
    get url() {
      const { phase, url } = runtime.snapshot();
      return phase === 'ready' ? url : undefined;
    },
    note: (line) => runtime.note(line),
    flushLog: () => runtime.flushLog(),
    secrets: () => runtime.secrets(),
    get automationMigration() {
      return automationMigration;
    },
    onPhase: phaseChanged.subscribe,
    provide: (services) => void providers.push(services),
    serviceUrls() {
      const { url } = runtime.snapshot();
      return [...(url ? [url] : []), ...serverUrls(services())];
    },
    launch,
    async restart() {
      await app.servicesStand.promise;
      if (app.account.wall.admitted) app.startupFailurePage.dismiss();
      try {
        await launch();
      } catch (error) {
        const message = describeError(error);
        app.log(`[desktop] launch failed: ${message}`);
        const { logs } = runtime.snapshot();
        await app.startupFailurePage.show({ kind: 'unknown', message, logs });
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
  app: AppContext,
  services: () => HarnessServices,
  tellPhase: (phase: HarnessSnapshot['phase']) => void,
): HarnessRuntime {
  const { platform, environment } = app;
  const { application, realSystem } = platform;
  const { nodeExecutablePath, ...installation } = locateInstallation(platform);
  const runtime = new HarnessRuntime({
    ...installation,
    hostExecutablePath: harnessHostExecutable(
      realSystem,
      nodeExecutablePath,
      application.executablePath,
    ),
    ravkHome: ravkHomePath(app),
    logPath: deskLogFilePath(app),
    echoLogs: !application.packaged,
    preferredPort: environment.identity.ports.harness,
    services,
    shellEnvironment: prewarmShellEnvironment,
    mayStart: () => !app.quitting,
    launchProcess: spawn,
    onChanged(snapshot) {
      const { launchAttemptId } = runtime;
      app.crashCapture?.runtimeChanged(snapshot, () => runtime.flushLog(), launchAttemptId);
      tellPhase(snapshot.phase);
      void follow(app, snapshot).catch((error) => showUnexpectedError(app, error));
    },
    onAutomationNotification: (notification) => app.notifications.automation.notify(notification),
    onQuestionNotification: (notification) => app.notifications.question.notify(notification),
  });
  return runtime;
}

async function follow(app: AppContext, snapshot: HarnessSnapshot): Promise<void> {
  const { phase, url, authToken } = snapshot;
  if (phase === 'failed') {
    await app.startupFailurePage.show(classifyRuntimeFailure(snapshot));
    return;
  }
  if (phase !== 'ready' || !url) return;
  const smokeFile = smokeLaunchUrlFile(process.env, app.environment.name);
  if (smokeFile && authToken) writeSmokeLaunchUrl(smokeFile, url, authToken, app.log);
  await app.window.openHarness('automatic');
}
