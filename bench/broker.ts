// Measures requests to the model gateway through the app's relay, against requests without it.
// Gateway and relay run in separate processes, as in the app.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { pipeline } from 'node:stream';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { listen } from '../peers/common/listen.ts';
import { createGatewayBroker } from '../src/account/gateway/broker.ts';
import { median, printMeasurement } from './measurements.ts';

interface Route {
  readonly baseUrl: string;
  readonly localToken: string;
  /**
   * Milliseconds from the request to the first event. For later events, from the gateway to the
   * client.
   */
  readonly first: number[];
  readonly later: number[];
  /** Milliseconds for many parallel streams. */
  readonly parallel: number[];
}

/** What the gateway should send. */
interface StreamRequest {
  readonly events: number;
  readonly pauseMs?: number;
}

const MIB = 1024 * 1024;

export async function measureBroker(): Promise<void> {
  const gateway = fork(import.meta.filename, ['gateway']);
  const [origin] = await once(gateway, 'message');
  const relay = fork(import.meta.filename, ['relay', origin]);
  const [info] = await once(relay, 'message');
  const direct: Route = {
    baseUrl: `${origin}/v1`,
    localToken: '',
    first: [],
    later: [],
    parallel: [],
  };
  const relayed: Route = { ...info, first: [], later: [], parallel: [] };
  /** Returns the peak memory of the relay in MiB. */
  const peak = async () => {
    relay.send('peak');
    const [kilobytes] = await once(relay, 'message');
    return kilobytes / 1024;
  };

  try {
    for (let round = 0; round < 1500; round += 1) {
      for (const route of [direct, relayed]) await receiveStream(route, { events: 1 });
    }
    for (let round = 0; round < 50; round += 1) {
      for (const route of [direct, relayed]) await receiveStream(route, { events: 10, pauseMs: 4 });
    }
    printDelay('first event of a response', direct.first, relayed.first);
    printDelay('each later event', direct.later, relayed.later);

    for (let round = 0; round < 15; round += 1) {
      for (const route of [direct, relayed]) await receiveManyStreams(route);
    }
    const share = median(direct.parallel) / median(relayed.parallel);
    printMeasurement(
      '50 streams at once',
      `${Math.round(share * 100)} % of the direct speed`,
      'at least 80 %',
    );

    const atRest = await peak();
    await leaveUnread(relayed);
    printMeasurement(
      'a client that stops reading',
      `${Math.round((await peak()) - atRest)} MiB more memory`,
      'only a few',
    );
    await upload(relayed, 5);
    const warm = await peak();
    await upload(relayed, 10);
    printMeasurement(
      'ten uploads of 100 MiB',
      `${Math.round((await peak()) - warm)} MiB more memory`,
      'only a few',
    );
  } finally {
    gateway.kill();
    relay.kill();
  }
}

function post(
  route: Route,
  path: string,
  body: string | Uint8Array<ArrayBuffer>,
): Promise<Response> {
  const headers = { authorization: `Bearer ${route.localToken}` };
  return fetch(`${route.baseUrl}${path}`, { method: 'POST', headers, body });
}

async function receiveStream(route: Route, streamRequest: StreamRequest): Promise<void> {
  const startedAt = now();
  const response = await post(route, '/messages', JSON.stringify(streamRequest));
  let events = 0;
  let rest = '';
  for await (const piece of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const arrived = now();
    const texts = (rest + piece).split('\n\n');
    rest = texts.pop() ?? '';
    for (const event of texts) {
      const { at } = JSON.parse(event.slice('data: '.length));
      if (streamRequest.events === 1) route.first.push(arrived - startedAt);
      if (streamRequest.pauseMs) route.later.push(arrived - at);
      events += 1;
    }
  }
  if (events !== streamRequest.events)
    throw new Error(`${events} events came of ${streamRequest.events}.`);
}

async function receiveManyStreams(route: Route): Promise<void> {
  const startedAt = now();
  await Promise.all(Array.from({ length: 50 }, () => receiveStream(route, { events: 3000 })));
  route.parallel.push(now() - startedAt);
}

async function leaveUnread(route: Route): Promise<void> {
  const response = await post(route, '/messages', JSON.stringify({ events: 10_000_000 }));
  await wait(2000);
  await response.body?.cancel();
}

async function upload(route: Route, times: number): Promise<void> {
  for (let time = 0; time < times; time += 1) {
    const response = await post(route, '/tools/ocr', new Uint8Array(100 * MIB));
    if (!response.ok) throw new Error(await response.text());
    await response.text();
  }
}

/** Returns the milliseconds of a clock that all processes share. */
function now(): number {
  return Number(process.hrtime.bigint()) / 1e6;
}

function printDelay(what: string, direct: readonly number[], relayed: readonly number[]): void {
  const before = median(direct);
  const after = median(relayed);
  const more = `${(after - before).toFixed(2)} ms more than ${before.toFixed(2)} ms`;
  printMeasurement(what, more, 'less than 1 ms more');
}

async function runGateway(): Promise<void> {
  const server = createServer(async (request, response) => {
    if (request.url !== '/v1/messages') {
      request.resume().on('end', () => response.end('{}'));
      return;
    }
    const { events, pauseMs }: StreamRequest = JSON.parse(await text(request));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    async function* talk() {
      for (let event = 0; event < events; event += 1) {
        if (pauseMs) await wait(pauseMs);
        const delta = { role: 'assistant', content: ' word' };
        yield `data: ${JSON.stringify({ at: now(), choices: [{ index: 0, delta }] })}\n\n`;
      }
    }
    pipeline(talk(), response, () => {});
  });
  process.send?.(`http://127.0.0.1:${await listen(server)}`);
}

async function runRelay(gatewayBaseUrl: string): Promise<void> {
  const broker = createGatewayBroker({
    gatewayBaseUrl,
    preferredPort: 0,
    getAccessToken: async () => 'person',
    refreshAccessToken: async () => 'person',
    onBilledRequestEnd: () => {},
    locale: () => 'en',
    log: () => {},
  });
  process.on('message', () => process.send?.(process.resourceUsage().maxRSS));
  process.send?.(await broker.start());
}

if (import.meta.main) {
  const [role, gatewayBaseUrl = ''] = process.argv.slice(2);
  if (role === 'gateway') await runGateway();
  else if (role === 'relay') await runRelay(gatewayBaseUrl);
}
