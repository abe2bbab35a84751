import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { type AppServer, startAppServer } from '../../peers/app-server/main.ts';
import { type AuthServer, startAuthServer } from '../../peers/auth-server/main.ts';
import { freePort } from '../../peers/common/listen.ts';
import { type Desktop, startDesktop } from '../../peers/desktop-tools/desktop.ts';
import { type Gateway, startGateway } from '../../peers/gateway/main.ts';
import { type ObjectStorage, startObjectStorage } from '../../peers/object-storage/main.ts';
import {
  createSimulatedUser,
  type SimulatedUser,
} from '../../peers/simulated-user/simulated-user.ts';
import { copyPreparedProfile } from '../../scripts/browser-profile.ts';
import { build } from '../../scripts/build.ts';
import { createInstalledResources } from '../../scripts/package.ts';
import type { Deployment } from '../../src/common/environment.ts';
import { endProcessesOf, processesOf, type RunningProcess } from './processes.ts';
import { until } from './until.ts';

/** The whole app with its own folders, servers and simulated user, as if on its own computer. */
export interface TestedApp {
  readonly user: SimulatedUser;
  readonly authServer: AuthServer;
  readonly appServer: AppServer;
  readonly storage: ObjectStorage;
  readonly gateway: Gateway;
  readonly desktop: Desktop;
  /** The app's data folder. */
  readonly directory: string;
  /** The user's home folder. */
  readonly home: string;
  /** Returns the current content of harness.log. */
  log(): string;
  /** Returns the app's process and all processes that it has started, directly or not. */
  processes(): readonly RunningProcess[];

  /** Starts the app. Later starts use the same folders. */
  start(): void;
  /**
   * Starts a second process while the app runs, as the system does for a link. Returns the exit code
   * of that process.
   */
  startAgain(link?: string): Promise<number | null>;
  /** Waits until the app has ended, and returns its exit code. */
  ended(): Promise<number | null>;
  /** Ends the app by a signal. Throws if a process that it started still runs. */
  quit(signal?: NodeJS.Signals): Promise<void>;
  /** Kills only the app's own process. */
  kill(): void;
  /** Kills the browser that shows the app's window. */
  killBrowser(): void;
  /** Waits for the next sign-in page in the system browser, and approves it as this user. */
  approveSignIn(userId: string): Promise<void>;
}

const ROOT = dirname(dirname(import.meta.dirname));

/** The members of a test that `prepareApp` uses, so that scripts can start an app, too. */
export type TestLifetime = Pick<TestContext, 'diagnostic'> &
  Partial<Pick<TestContext, 'afterEach'>> & { after(end: () => Promise<void>): void };

/** The installed staging build that the app pretends to be. */
export interface InstalledBuild {
  readonly version: string;
  readonly updateOrigin: string;
}

/**
 * Prepares an app, which is ended after the test. `data` is a data folder to copy. Without it, the
 * user has never started the app.
 */
export async function prepareApp(
  test: TestLifetime,
  environment: Readonly<Record<string, string>> = {},
  data?: string,
  installed?: InstalledBuild,
): Promise<TestedApp> {
  await build();
  const folder = mkdtempSync(join(tmpdir(), 'orvane-app-'));
  const directory = join(folder, 'data', installed ? 'zavro-desk-staging' : 'zavro-desk-dev');
  const profile = join(directory, 'browser');
  const home = join(folder, 'home');
  mkdirSync(home);
  const resources = join(folder, 'Orvane AI Staging.app', 'Contents', 'Resources');
  if (installed) {
    const { version } = installed;
    const code = await createInstalledResources(resources, {
      version,
      zavroEnvironment: 'staging',
    });
    symlinkSync(join(ROOT, 'node_modules'), join(code, 'node_modules'));
  }
  // Without a prepared profile, nothing else creates the folder before the app starts.
  mkdirSync(directory, { recursive: true });
  if (data) cpSync(data, directory, { recursive: true });
  else copyPreparedProfile(profile);

  const storage = await startObjectStorage();
  const [authServer, appServer, gateway, desktop, harness, broker] = await Promise.all([
    startAuthServer(),
    startAppServer({ storageOrigin: storage.origin }),
    startGateway(),
    startDesktop(),
    freePort(),
    freePort(),
  ]);
  const deployment: Deployment = {
    authOrigin: authServer.origin,
    appOrigin: appServer.origin,
    gatewayUrl: gateway.origin,
    updateOrigin: installed?.updateOrigin ?? null,
    clientId: 'orvane-desktop-test',
    ports: { harness, broker },
  };
  const deploymentFile = join(folder, 'deployment.json');
  writeFileSync(
    deploymentFile,
    JSON.stringify({ development: deployment, staging: deployment, production: deployment }),
  );

  if (installed) cpSync(deploymentFile, join(resources, 'deployment.json'));

  let app: ChildProcess | undefined;
  let errorOutput = '';
  let handledCalls = 0;

  function launch(...links: readonly string[]): ChildProcess {
    const launched = spawn(process.execPath, [ROOT, ...links], {
      env: {
        ...process.env,
        HOME: home,
        ORVANE_APP_DATA: dirname(directory),
        ORVANE_DEPLOYMENT: deploymentFile,
        ORVANE_HEADLESS: '1',
        ORVANE_SECRET_STORE: 'data-directory',
        ZAVRO_ENV: 'development',
        ...(installed && { ORVANE_INSTALLED: resources }),
        ...desktop.environment,
        ...environment,
        ORVANE_BROWSER_ARGUMENTS: JSON.stringify([
          '--remote-debugging-port=0',
          '--password-store=basic',
          '--use-mock-keychain',
          ...JSON.parse(environment.ORVANE_BROWSER_ARGUMENTS ?? '[]'),
        ]),
      },
      stdio: ['ignore', 'ignore', 'pipe'],
    });
    launched.stderr?.setEncoding('utf8').on('data', (text) => {
      errorOutput += text;
    });
    return launched;
  }

  async function startAgain(link?: string): Promise<number | null> {
    const second = launch(...(link === undefined ? [] : [link]));
    await once(second, 'exit');
    return second.exitCode;
  }

  async function ended(): Promise<number | null> {
    await until('the app to end', () => app?.exitCode !== null || app.signalCode !== null);
    return app?.exitCode ?? null;
  }

  async function quit(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    app?.kill(signal);
    await ended();
    const left = () => processesOf(folder).map(({ commandLine }) => commandLine);
    // Short calls of system tools end by themselves.
    for (let turn = 0; turn < 20 && left().length > 0; turn += 1) await sleep(100);
    if (left().length > 0)
      throw new Error(`Still running after the app has ended:\n${left().join('\n')}`);
  }

  const log = () => {
    const path = join(directory, 'logs', 'harness.log');
    return existsSync(path) ? readFileSync(path, 'utf8') : '';
  };

  let failed = false;
  // `test.passed` is true even if a subtest has failed.
  test.afterEach?.((subtest) => {
    failed ||= 'passed' in subtest && !subtest.passed;
  });
  test.after(async () => {
    if (failed || ('passed' in test && !test.passed))
      test.diagnostic(`${errorOutput}\nharness.log:\n${log()}`);
    try {
      await quit();
    } finally {
      endProcessesOf(folder);
      const servers = [authServer, appServer, storage, gateway, desktop];
      await Promise.all(servers.map((server) => server.stop()));
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  });

  return {
    user: createSimulatedUser(profile),
    authServer,
    appServer,
    storage,
    gateway,
    desktop,
    directory,
    home,
    log,
    processes: () => processesOf(folder),
    start: () => {
      // By now, another browser may use the port of the last run.
      const port = join(profile, 'DevToolsActivePort');
      if (existsSync(port)) rmSync(port);
      app = launch();
    },
    startAgain,
    ended,
    quit,
    kill: () => void app?.kill('SIGKILL'),
    killBrowser() {
      // The browser's child processes have the same arguments, and also a type.
      const browser = processesOf(folder).find(
        ({ commandLine }) =>
          / --remote-debugging-pipe /.test(commandLine) && !/ --type=/.test(commandLine),
      );
      if (!browser) throw new Error('There is no browser to kill.');
      process.kill(browser.id, 'SIGKILL');
    },
    async approveSignIn(userId: string) {
      const address = await until('the sign-in page in the system browser', () =>
        desktop.calls.slice(handledCalls).find(({ operation }) => operation === 'open-external'),
      );
      handledCalls = desktop.calls.length;
      const decision = new URLSearchParams({ person: userId, decision: 'approve' });
      await fetch(String(address.values[0]), { method: 'POST', body: decision });
    },
  };
}
