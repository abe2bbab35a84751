// Runs the app from the sources, with local stand-ins for its servers, until the app ends.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { APP_SERVER_NAME, startAppServer } from '../peers/app-server/main.ts';
import { AUTH_SERVER_NAME, startAuthServer } from '../peers/auth-server/main.ts';
import type { StandIn } from '../peers/common/stand-in.ts';
import { type DesktopCall, startDesktop } from '../peers/desktop-tools/desktop.ts';
import { FEISHU_NAME, FEISHU_PORT, startFeishu } from '../peers/feishu/main.ts';
import { GATEWAY_NAME, startGateway } from '../peers/gateway/main.ts';
import { MCP_SERVER_NAMES, MCP_SERVER_PORTS, startMcpServer } from '../peers/mcp-server/main.ts';
import { type CatalogService, createCatalogList } from '../peers/mcp-server/services.ts';
import {
  OBJECT_STORAGE_NAME,
  OBJECT_STORAGE_PORT,
  startObjectStorage,
} from '../peers/object-storage/main.ts';
import {
  browserArgumentsFor,
  startWebSites,
  WEB_SITES_NAME,
  WEB_SITES_PORT,
} from '../peers/web-sites/main.ts';
import { createIdentity } from '../src/platform/desktop/identity.ts';
import { systemKeyringEntry } from '../src/platform/desktop/key-stores.ts';
import { getRunInfo } from '../src/platform/desktop/run-info.ts';
import { chooseEnvironment, configureAppIdentity } from '../src/shell/process/identity.ts';
import { build } from './build.ts';

const root = dirname(import.meta.dirname);
const temporary = mkdtempSync(join(tmpdir(), 'orvane-start-'));
const started: { stop(): Promise<void> }[] = [];
const settings: NodeJS.ProcessEnv = { ...process.env };
let usesOtherRun = false;

await build();
const identity = createIdentity({
  system: getRunInfo().system,
  environment: settings,
  directory: root,
  installed: undefined,
  appData: settings.ORVANE_APP_DATA,
});
const environment = chooseEnvironment(identity, settings);
configureAppIdentity(identity, environment);
const { productName } = environment.identity;
const data = identity.path('userData');

tell(productName, 'from the sources');
tell('data', data);
tell('log', join(identity.path('logs'), 'harness.log'));
if (environment.name === 'development' && !settings.ORVANE_DEPLOYMENT) await startServers();
if (!settings.ORVANE_SECRET_STORE && !hasKeyring()) {
  settings.ORVANE_SECRET_STORE = 'data-directory';
  tell('secrets', 'encrypted with a key in the data folder, because no keyring is available');
}
if (process.platform === 'linux' && !settings.DISPLAY && !settings.WAYLAND_DISPLAY) {
  await hideWindow();
} else {
  tell('sign in', 'click the button in the window, then choose a user in your browser');
  if (process.platform === 'linux' && spawnSync('zenity', ['--version']).error) {
    tell('file dialogs', 'none, because zenity is not installed');
  }
}

// In its own process group, Ctrl+C reaches the app only once, and not its harness. The app writes
// its log to a file, so its output is not needed.
const app = spawn(process.execPath, ['--enable-source-maps', root], {
  detached: process.platform !== 'win32',
  env: settings,
  stdio: ['ignore', 'ignore', 'inherit'],
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => app.kill(signal));
}
const [code] = await once(app, 'exit');
await Promise.all(started.map((server) => server.stop()));
rmSync(temporary, { recursive: true, force: true });
process.exitCode = code ?? 1;

/** Uses the ports of the deployment. If another program has one, the app gets a different port. */
async function startServers(): Promise<void> {
  const deployments = JSON.parse(readFileSync(join(root, 'resources', 'deployment.json'), 'utf8'));
  const { development } = deployments;
  const authOrigin = await useServer(AUTH_SERVER_NAME, development.authOrigin, startAuthServer);
  const useServices = async (kind: CatalogService['kind']) => ({
    origin: await useServer(
      MCP_SERVER_NAMES[kind],
      `http://127.0.0.1:${MCP_SERVER_PORTS[kind]}`,
      (options) => startMcpServer({ ...options, kind, authOrigin }),
    ),
  });
  const services = createCatalogList({
    external: await useServices('external'),
    internal: await useServices('internal'),
  });
  const storageOrigin = await useServer(
    OBJECT_STORAGE_NAME,
    `http://127.0.0.1:${OBJECT_STORAGE_PORT}`,
    startObjectStorage,
  );
  Object.assign(development, {
    authOrigin,
    appOrigin: await useServer(APP_SERVER_NAME, development.appOrigin, async (options) => {
      const appServer = await startAppServer({ ...options, services, storageOrigin });
      await appServer.files.addExamples();
      appServer.cloudSpace.addExamples();
      appServer.market.addExamples();
      appServer.assistants.addExamples();
      return appServer;
    }),
    gatewayUrl: await useServer(GATEWAY_NAME, development.gatewayUrl, startGateway),
  });
  const sites = await useServer(
    WEB_SITES_NAME,
    `http://127.0.0.1:${WEB_SITES_PORT}`,
    startWebSites,
  );
  addBrowserArguments(browserArgumentsFor(sites));
  await findFeishu();
  if (usesOtherRun) {
    tell('', 'Another "npm start" runs these servers. They end with it, so leave it running.');
  }
  settings.ORVANE_DEPLOYMENT = join(temporary, 'deployment.json');
  writeFileSync(settings.ORVANE_DEPLOYMENT, JSON.stringify(deployments));
}

/**
 * Starts Feishu's stand-in. Every run needs its own, because the app reaches it through a proxy.
 */
async function findFeishu(): Promise<void> {
  if (settings.https_proxy || settings.HTTPS_PROXY) {
    return tell(FEISHU_NAME, 'not started, because HTTPS_PROXY is set; the app uses the real one');
  }
  const feishu = await startFeishu({ port: FEISHU_PORT }).catch(() => startFeishu());
  started.push(feishu);
  Object.assign(settings, feishu.environment);
  addBrowserArguments(feishu.browserArguments);
  tell(FEISHU_NAME, feishu.origin);
}

/** Adds browser arguments. Those from the environment come last, so that they take precedence. */
function addBrowserArguments(list: readonly string[]): void {
  const own = JSON.parse(settings.ORVANE_BROWSER_ARGUMENTS || '[]');
  settings.ORVANE_BROWSER_ARGUMENTS = JSON.stringify([...list, ...own]);
}

/**
 * Returns the origin of the running server with this name, or starts one, if possible on the same
 * port.
 */
async function useServer(
  name: string,
  preferred: string,
  start: (options: { readonly port?: number }) => Promise<StandIn>,
): Promise<string> {
  if ((await nameAt(preferred)) === name) {
    usesOtherRun = true;
    tell(name, `${preferred} (already running)`);
    return preferred;
  }
  const port = Number(new URL(preferred).port);
  const server = await start({ port }).catch(() => start({}));
  started.push(server);
  tell(name, server.origin);
  return server.origin;
}

/** Returns the name of the stand-in at this address, or undefined. */
async function nameAt(origin: string): Promise<unknown> {
  try {
    const response = await fetch(`${origin}/__stand-in`, { signal: AbortSignal.timeout(500) });
    return Object(await response.json()).name;
  } catch {
    return undefined;
  }
}

function hasKeyring(): boolean {
  try {
    systemKeyringEntry(productName, 'access test').getPassword();
    return true;
  } catch {
    return false;
  }
}

/**
 * Without a display, the user controls the window by commands, and reads the desktop's messages
 * here.
 */
async function hideWindow(): Promise<void> {
  const desktop = await startDesktop(showInTerminal);
  started.push(desktop);
  Object.assign(settings, desktop.environment, { ORVANE_HEADLESS: '1' });
  addBrowserArguments(['--remote-debugging-port=0']);
  tell(
    'window',
    'hidden, because there is no display; to read and use it, run in another terminal:',
  );
  tell('', `npx node peers/simulated-user/main.ts ${data} text`);
  tell('', `npx node peers/simulated-user/main.ts ${data} clicks LABEL`);
  tell('', `npx node peers/simulated-user/main.ts ${data} menu`);
}

function showInTerminal({ operation, values }: DesktopCall): void {
  const address = values[0] ?? '';
  if (address.includes('/sign-in/')) {
    tell('to sign in, run', `curl -so /dev/null -d person=mei -d decision=approve ${address}`);
  } else if (address.includes('/authorize?')) {
    tell('to connect, run', `curl -sLo /dev/null -d decision=approve '${address}'`);
  } else {
    tell(operation, values.join('\n'));
  }
}

function tell(subject: string, text: string): void {
  console.log(`${subject.padEnd(20)}${text}`);
}
