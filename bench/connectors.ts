// Measures how soon after a start the agent has the workspace's tools, how often it is notified
// without a change, and how long the app needs to quit.
import { once } from 'node:events';
import { get } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { startTestWorkspace } from '../src/connectors/registry/test-workspace.ts';
import { median, printMeasurement } from './measurements.ts';

type Workspace = Awaited<ReturnType<typeof startTestWorkspace>>;
type Registry = Awaited<ReturnType<Workspace['startRegistry']>>;

const STARTS = 9;
/** The shortest interval that the settings allow. */
const POLL_MS = 5000;
const MINUTE_MS = 60_000;

export async function measureConnectors(): Promise<void> {
  const endings: (() => Promise<void>)[] = [];
  const workspace = await startTestWorkspace({ after: (end) => void endings.push(end) });
  try {
    const first = await workspace.startRegistry();
    await first.refreshFromUi();
    for (const id of ['notes', 'clock']) await first.connect(id);
    await first.stop();

    await measureStarts(workspace);
    await measureQuit(workspace);
    await measureIdleMinute(workspace);
  } finally {
    for (const end of endings) await end();
  }
}

async function measureStarts(workspace: Workspace): Promise<void> {
  const ours: number[] = [];
  const bare: number[] = [];
  for (let start = 0; start < STARTS; start += 1) {
    const began = performance.now();
    const registry = await startWithTools(workspace);
    ours.push(performance.now() - began);
    await registry.stop();
    bare.push(await listWithSdk(`${workspace.external.origin}/clock/mcp`));
  }
  const alone = `the SDK's client alone needs ${Math.round(median(bare))} ms for one of them`;
  const wanted = `less than 1000 ms; ${alone}`;
  printMeasurement('start to three tool lists', `${Math.round(median(ours))} ms`, wanted);
}

/** Resolves when the agent has the tools of all three services. */
async function startWithTools(workspace: Workspace): Promise<Registry> {
  const registry = await workspace.startRegistry(POLL_MS);
  const { promise, resolve } = Promise.withResolvers<void>();
  const check = () => {
    const list = registry.list();
    if (list.length === 3 && list.every(({ tools }) => tools.length > 0)) resolve();
  };
  registry.onChanged(check);
  check();
  await promise;
  return registry;
}

async function listWithSdk(url: string): Promise<number> {
  const began = performance.now();
  const client = new Client({ name: 'bench', version: '1' });
  await client.connect(new StreamableHTTPClientTransport(new URL(url)));
  await client.listTools();
  const took = performance.now() - began;
  await client.close();
  return took;
}

/** Counts the notices to the agent while nothing changes, and after a change. */
async function measureIdleMinute(workspace: Workspace): Promise<void> {
  const registry = await startWithTools(workspace);
  let notices = 0;
  const call = get(registry.bridge.info?.url ?? '');
  const [stream] = await once(call, 'response');
  stream.setEncoding('utf8').on('data', (text: string) => {
    notices += text.split('notifications/tools/list_changed').length - 1;
  });
  const servers = [workspace.external, workspace.internal];
  const lists = () =>
    servers.reduce((sum, server) => sum + workspace.count(server, 'tools/list'), 0);
  const before = lists();
  await wait(MINUTE_MS);
  const idle = notices;
  const polls = lists() - before;
  await registry.disconnect('clock');
  await wait(100);
  call.destroy();
  const wanted = `none; a removed tool caused ${notices - idle}`;
  printMeasurement('notices in an idle minute', `${idle}, from ${polls} lists`, wanted);
}

/** Measures the worst case: a server hangs while it renews a token, which must not be lost. */
async function measureQuit(workspace: Workspace): Promise<void> {
  const { external } = workspace;
  const healthy = await quit(await startWithTools(workspace));
  external.play('token-silent');
  const renewals = () => workspace.count(external, 'refresh_token');
  const before = renewals();
  const registry = await workspace.startRegistry(POLL_MS);
  while (renewals() === before) await wait(10);
  const hung = await quit(registry);
  external.play('token-silent', 0);
  printMeasurement(
    'quit while a service hangs',
    `${hung} ms`,
    `less than 5000 ms; otherwise ${healthy} ms`,
  );
}

async function quit(registry: Registry): Promise<number> {
  const began = performance.now();
  await registry.stop();
  return Math.round(performance.now() - began);
}
