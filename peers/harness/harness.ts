import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import {
  PLUGIN_FAILURE_PREFIX,
  PLUGIN_FAILURE_VERSION,
  PLUGIN_STARTUP_PHASES,
} from '../../src/harness/wire.ts';
import { openAssistants } from './assistants.ts';
import { createBrowserPlugin } from './browser-plugin.ts';
import { createCloudFilesPlugin } from './cloud-files-plugin.ts';
import { createFeishuPlugin } from './feishu-plugin.ts';
import { readBrokerAccess } from './gateway.ts';
import { openHome } from './home.ts';
import { parseScenarios, type Scenarios } from './scenarios.ts';
import { createHarnessServer } from './server.ts';
import { type AppTools, connectAppTools } from './tools.ts';

const TOOLS_DELAY_MS = 2000;

/**
 * Runs the agent runtime's stand-in. The app starts it as a child process. To start it alone, run
 * `node peers/harness/bin/ravk.js web` and open the address that it prints.
 */
export async function runHarness(): Promise<void> {
  // Warnings of Node would end up in the app's log, and look like the cause of a failure.
  process.removeAllListeners('warning');
  const { host, port } = parseCommandLine();
  const folder = process.env.RAVK_HOME ?? join(import.meta.dirname, '../../../.cache/harness-home');
  const home = openHome(folder);
  const scenarios = parseScenarios(home.scenarios() || process.env.STANDIN_SCENARIO);
  const token = randomBytes(24).toString('base64url');

  home.registerWorkspace(process.cwd());
  if (scenarios.has('record')) home.recordLaunch(token);
  if (scenarios.has('ignore-sigterm')) process.on('SIGTERM', () => {});
  if (scenarios.has('port-taken')) throw new Error(`listen EADDRINUSE ${host}:${port}`);
  if (scenarios.has('entry-failure')) {
    exitWithTheApp();
    console.error('RAVK entry failed: boom');
    return;
  }

  let unavailableUntil = 0;
  const listening = Promise.withResolvers<void>();
  const broker = readBrokerAccess(process.env, home);
  let connecting: Promise<AppTools> | undefined;
  const tools = () => {
    connecting ??= connectAppTools(process.env);
    return connecting;
  };
  const server = createHarnessServer({
    home,
    assistants: openAssistants(join(folder, 'assistants'), process.env),
    token,
    broker,
    scenarios,
    available: () => Date.now() >= unavailableUntil,
    tools,
    files: createCloudFilesPlugin(process.env),
    feishuBot: createFeishuPlugin(process.env, home, broker),
    browser: listening.promise
      .then(() => createBrowserPlugin(process.env, tools))
      .catch(() => undefined),
  });
  server.listen(port, host);
  await once(server, 'listening');
  listening.resolve();
  exitWithTheApp();
  // Loading their packages blocks the process, so the page comes first.
  setTimeout(tools, TOOLS_DELAY_MS).unref();

  if (scenarios.has('plugin-failure')) console.error(pluginFailureReport());
  if (scenarios.has('no-launch-line')) return;
  await wait(scenarios.get('late-launch-line') ?? 0);
  unavailableUntil = Date.now() + (scenarios.get('unavailable') ?? 0);
  await printLaunchLine(`ravk web: http://${host}:${port}/?token=${token}\n`, scenarios);
}

function parseCommandLine(): { readonly host: string; readonly port: number } {
  const { values } = parseArgs({
    allowPositionals: true,
    options: {
      host: { type: 'string', default: '127.0.0.1' },
      port: { type: 'string', default: '43130' },
      profile: { type: 'string' },
      patch: { type: 'string', multiple: true },
      'no-open': { type: 'boolean' },
    },
  });
  return { host: values.host, port: Number(values.port) };
}

/** Exits when stdin ends. The app never writes to it, so that happens only when the app is gone. */
function exitWithTheApp(): void {
  process.stdin.on('end', () => process.exit()).resume();
  process.stdin.ref();
}

async function printLaunchLine(line: string, scenarios: Scenarios): Promise<void> {
  const stream = scenarios.has('launch-line-on-stderr') ? process.stderr : process.stdout;
  if (!scenarios.has('split-output')) return void stream.write(line);
  const bytes = Buffer.from(`准备好了\r\n${line}`);
  for (const [from, to] of [
    [0, 4],
    [4, 40],
    [40, bytes.length],
  ]) {
    stream.write(bytes.subarray(from, to));
    await wait(100);
  }
}

function pluginFailureReport(): string {
  const failure = {
    phase: PLUGIN_STARTUP_PHASES[2],
    entryId: 'quiet-notes',
    module: 'quiet-notes/index.js',
    package: { name: 'quiet-notes', version: '1.0.0' },
    chain: ['root', 'quiet-notes'],
    missingServices: ['notes'],
    message: 'The service "notes" is missing.',
  };
  const report = { version: PLUGIN_FAILURE_VERSION, failures: [failure] };
  return PLUGIN_FAILURE_PREFIX + JSON.stringify(report);
}
