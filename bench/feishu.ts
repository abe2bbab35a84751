// Measures the bot's requests to Feishu through the app, against requests without it. Feishu and
// the relay run in separate processes, as in the app.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { startFeishu } from '../peers/feishu/main.ts';
import { createLoopbackServer } from '../src/common/loopback-server.ts';
import { createSystemFeishuHttp } from '../src/feishu-bot/network/http.ts';
import { createFeishuNetwork } from '../src/feishu-bot/network/network.ts';
import {
  createSystemFeishuSocketFactory,
  type OpenFeishuSocket,
} from '../src/feishu-bot/network/socket.ts';
import { createTestBrowser } from '../src/platform/chromium/test-browser.ts';
import { createNetworkFetch } from '../src/platform/desktop/network-fetch.ts';
import { createSystemProxy } from '../src/platform/desktop/system-proxy.ts';
import { median, printMeasurement } from './measurements.ts';

const MIB = 1024 * 1024;
const FILE_MIB = 200;
const REQUESTS = 300;
const SCRIPT = join(dirname(import.meta.dirname), 'build', 'feishu-sockets.js');
const fetchAsApp = createNetworkFetch(createSystemProxy('linux', process.env));

export async function measureFeishu(): Promise<void> {
  const feishu = fork(import.meta.filename, ['feishu']);
  const [{ environment, browserArguments }] = await once(feishu, 'message');
  // Node reads extra certificates only when a process starts.
  const env = { ...process.env, ...environment };
  const app = fork(import.meta.filename, ['app', JSON.stringify(browserArguments)], { env });
  await once(app, 'exit');
  feishu.kill();
}

async function runFeishu(): Promise<void> {
  const { environment, browserArguments } = await startFeishu();
  process.send?.({ environment, browserArguments });
}

async function runRelay(): Promise<void> {
  const network = createFeishuNetwork({
    http: createSystemFeishuHttp(fetchAsApp),
    openSocket: () => Promise.reject(new Error('This relay has no WebSockets.')),
    log: console.error,
  });
  const server = createLoopbackServer({
    opened: (port) => port,
    handleRequest: network.http,
    handleError(error, response) {
      console.error(error);
      response.destroy();
    },
    log: console.error,
  });
  process.on('message', () => process.send?.(process.resourceUsage().maxRSS));
  process.on('disconnect', () => process.exit());
  process.send?.(await server.start());
}

async function measureRequests(): Promise<void> {
  const relay = fork(import.meta.filename, ['relay']);
  const [port] = await once(relay, 'message');
  const peak = async () => {
    relay.send('peak');
    const [kilobytes] = await once(relay, 'message');
    return kilobytes / 1024;
  };
  const relayed = (path: string, init: RequestInit = {}) => {
    const headers = {
      'x-ravk-feishu-target': `https://open.feishu.cn${path}`,
      'x-ravk-feishu-timeout': '120000',
      'content-type': 'application/octet-stream',
    };
    return fetch(`http://127.0.0.1:${port}`, { ...init, headers });
  };
  const times: Record<'direct' | 'relayed', number[]> = { direct: [], relayed: [] };
  const time = async (route: keyof typeof times, send: () => Promise<Response>) => {
    const began = performance.now();
    await (await send()).text();
    times[route].push(performance.now() - began);
  };
  for (let round = 0; round < REQUESTS; round += 1) {
    await time('direct', () => fetchAsApp('https://open.feishu.cn/headers'));
    await time('relayed', () => relayed('/headers'));
  }
  const directMs = median(times.direct);
  const relayedMs = median(times.relayed);
  printMeasurement(
    'a request to Feishu',
    `${(relayedMs - directMs).toFixed(1)} ms more than ${directMs.toFixed(1)} ms`,
    'less than 3 ms more',
  );

  async function uploadAndDownload(name: string, mib: number): Promise<void> {
    const path = `/files/${name}`;
    const upload = await relayed(path, { method: 'PUT', body: new Uint8Array(mib * MIB) });
    await upload.text();
    for await (const _ of (await relayed(path)).body ?? []);
  }
  await uploadAndDownload('first', FILE_MIB / 4);
  const warm = await peak();
  await uploadAndDownload('film', FILE_MIB);
  const more = `${Math.round((await peak()) - warm)} MiB more memory`;
  printMeasurement(`${FILE_MIB} MiB up and down`, more, 'little or none');
  relay.kill();
}

async function measureSockets(browserArguments: readonly string[]): Promise<void> {
  const browser = createTestBrowser({
    extraArguments: ['--password-store=basic', ...browserArguments],
  });
  await browser.host.start();
  browser.open();
  const openSocket = createSystemFeishuSocketFactory(browser.host.openHiddenPage, SCRIPT);
  await receiveMessages(openSocket, 1, 1);
  const small = await receiveMessages(openSocket, 2000, 1024);
  printMeasurement('2000 messages of 1 KiB', `${(small.ms / 1000).toFixed(1)} s`, 'less than 3 s');
  const large = await receiveMessages(openSocket, 1, 4 * MIB - 1);
  const figure = `${(large.ms / 1000).toFixed(1)} s, longest block ${large.longestBlockMs} ms`;
  printMeasurement('the largest message', figure, 'seconds, but no block of 500 ms');
  await browser.end();
}

/**
 * Returns the milliseconds from the connection to the last message, and the longest block of the
 * event loop.
 */
async function receiveMessages(openSocket: OpenFeishuSocket, count: number, size: number) {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const controller = new AbortController();
  const all = Promise.withResolvers<void>();
  let received = 0;
  const message = () => {
    received += 1;
    if (received === count) all.resolve();
  };
  const close = () => all.reject(new Error('The socket has closed.'));
  const began = performance.now();
  const url = `wss://a.feishu.cn/flood?count=${count}&size=${size}`;
  await openSocket(url, { message, close }, controller.signal);
  await all.promise;
  const ms = performance.now() - began;
  controller.abort();
  return { ms, longestBlockMs: Math.round(delays.max / 1e6) };
}

if (import.meta.main) {
  const [role, value = '[]'] = process.argv.slice(2);
  if (role === 'feishu') await runFeishu();
  else if (role === 'relay') await runRelay();
  else if (role === 'app') {
    await measureRequests();
    await measureSockets(JSON.parse(value));
    process.exit();
  }
}
