import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import { type Duplex, pipeline, Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { listen } from './listen.ts';

/**
 * A local server in place of a real one, for development and tests. It responds from a table of
 * routes, records its requests, and plays scenarios: the faults that the app must survive.
 *
 * Every stand-in also has these routes:
 *   GET  /__stand-in                 its name and its scenarios
 *   POST /__scenarios/NAME?times=N   plays one for the next N requests, or without N until N is 0
 *   GET  /__requests                 the recorded requests
 */
export interface StandIn<ScenarioName extends string = string> {
  readonly name: string;
  readonly origin: string;
  readonly requests: readonly RecordedRequest[];
  /** Plays the scenario for the next requests to its route. 0 ends it. */
  play(scenario: ScenarioName, times?: number): void;
  stop(): Promise<void>;
}

export interface RecordedRequest {
  /**
   * When the request arrived, in milliseconds since 1970. Fractions keep the order of requests to
   * several stand-ins.
   */
  readonly at: number;
  readonly method: string;
  /** Includes the query. */
  readonly path: string;
  readonly headers: IncomingHttpHeaders;
  /** The members of a JSON object or of a form. Empty for any other body. */
  readonly body: Readonly<Record<string, unknown>>;
  /** Time at which the client disconnected, if the response was not complete by then. */
  leftAt?: number;
}

export interface StandInRequest extends RecordedRequest {
  /** The origin that the client has used for this server. */
  readonly origin: string;
  readonly parameters: Readonly<Record<string, string | undefined>>;
  readonly bearer: string | undefined;
  /** The body's bytes. A file arrives only as fast as the route reads it. */
  readonly content: Readable;
}

/**
 * Unless the headers name another type, a string is sent as HTML, bytes as a file, chunks as an
 * event stream, and an object as JSON.
 */
export interface StandInResponse {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string | Uint8Array | ResponseChunks | Readonly<Record<string, unknown>>;
}

export type ResponseChunks = AsyncGenerator<string | Uint8Array>;

/** The handlers by "METHOD /path/:parameter". */
export type Routes = Readonly<
  Record<string, (request: StandInRequest) => StandInResponse | Promise<StandInResponse>>
>;

export interface Scenario {
  readonly about: string;
  /** The routes that it affects, or "*" for all of them. */
  readonly on: string | readonly string[];
  /** Changes how the route receives the body. */
  readonly take?: (content: Readable) => Readable;
  /** Replaces the real response, or changes it. With 'silence' the client waits forever. */
  readonly response:
    | StandInResponse
    | 'silence'
    | ((
        real: StandInResponse,
        request: StandInRequest,
      ) => StandInResponse | Promise<StandInResponse>);
}

export interface StandInOptions<ScenarioName extends string> {
  readonly name: string;
  /** Any free port if absent. */
  readonly port?: number | undefined;
  readonly routes: Routes;
  readonly scenarios: Readonly<Record<ScenarioName, Scenario>>;
  /** Takes over upgraded connections. The caller must close them before `stop`. */
  readonly upgrade?: (request: IncomingMessage, socket: Duplex, head: Buffer) => void;
}

export async function startStandIn<ScenarioName extends string>(
  options: StandInOptions<ScenarioName>,
): Promise<StandIn<ScenarioName>> {
  const { name, routes } = options;
  const scenarios: ReadonlyMap<string, Scenario> = new Map(Object.entries(options.scenarios));
  const playing = new Map<string, number>();
  const requests: RecordedRequest[] = [];

  function play(scenario: string, times = Number.POSITIVE_INFINITY): void {
    if (times > 0) playing.set(scenario, times);
    else playing.delete(scenario);
  }

  /** Returns the scenario for the route's next response, and counts it as played. */
  function nextScenario(route: string): Scenario | undefined {
    for (const [key, times] of playing) {
      const scenario = scenarios.get(key);
      const on = [scenario?.on].flat();
      if (!scenario || !(on.includes('*') || on.includes(route))) continue;
      play(key, times - 1);
      return scenario;
    }
    return undefined;
  }

  const ownRoutes: Routes = {
    'GET /__stand-in': () => ({
      body: {
        name,
        scenarios: Object.fromEntries([...scenarios].map(([key, { about }]) => [key, about])),
        playing: [...playing.keys()],
      },
    }),
    'GET /__requests': () => ({ body: { requests } }),
    'POST /__scenarios/:scenario': ({ path, parameters: { scenario = '' } }) => {
      if (!scenarios.has(scenario)) return { status: 404, body: { unknown: scenario } };
      const times = new URL(path, 'http://stand-in').searchParams.get('times');
      play(scenario, times === null ? undefined : Number(times));
      return { body: { playing: [...playing.keys()] } };
    },
  };
  const ownTable = compile(ownRoutes);
  const table = compile(routes);

  const server = createServer(async (incoming, response) => {
    const { method = 'GET', url: path = '/', headers } = incoming;
    const type = headers['content-type'];
    const words = isText(type) && (await buffer(incoming).catch(() => Buffer.alloc(0)));
    const recorded: RecordedRequest = {
      at: performance.timeOrigin + performance.now(),
      method,
      path,
      headers,
      body: words ? parseBody(words.toString(), type) : {},
    };
    const request = (parameters: StandInRequest['parameters']): StandInRequest => ({
      ...recorded,
      origin: `http://${headers.host}`,
      parameters,
      bearer: /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1],
      content: words ? Readable.from([words]) : incoming,
    });

    const own = find(ownTable, method, path);
    if (own) return send(response, await own.handle(request(own.parameters)));

    requests.push(recorded);
    response.on('close', () => {
      if (!response.writableFinished) recorded.leftAt = Date.now();
    });
    const found = find(table, method, path);
    if (!found) return send(response, { status: 404, body: { error: { code: 'not_found' } } });
    const scenario = nextScenario(found.route);
    if (scenario?.response === 'silence') return;
    if (typeof scenario?.response === 'object') return send(response, scenario.response);
    try {
      const received = request(found.parameters);
      const content = scenario?.take?.(received.content) ?? received.content;
      const handled = { ...received, content };
      const real = await found.handle(handled);
      send(response, scenario ? await scenario.response(real, handled) : real);
    } catch (error) {
      // A client that disconnects leaves its route without the rest of the request.
      if (response.closed) return;
      console.error(`${name}: ${method} ${path} failed.`, error);
      send(response, { status: 500, body: { error: { code: 'stand_in_failed' } } });
    }
  });

  if (options.upgrade) server.on('upgrade', options.upgrade);

  const port = await listen(server, options.port);

  return Object.freeze({
    name,
    origin: `http://127.0.0.1:${port}`,
    requests,
    play,
    async stop(): Promise<void> {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  });
}

interface Route {
  readonly route: string;
  readonly method: string;
  readonly pattern: URLPattern;
  readonly handle: Routes[string];
}

function compile(routes: Routes): readonly Route[] {
  return Object.entries(routes).map(([route, handle]) => {
    const [method = '', pathname = ''] = route.split(' ');
    return { route, method, pattern: new URLPattern({ pathname }), handle };
  });
}

function find(table: readonly Route[], method: string, path: string) {
  for (const route of table) {
    const match = route.method === method && route.pattern.exec(path, 'http://stand-in');
    if (match) return { ...route, parameters: match.pathname.groups };
  }
  return undefined;
}

/** Returns true for a request's data, and false for an uploaded file. */
function isText(type = ''): boolean {
  return /^$|^text\/|json|x-www-form-urlencoded/.test(type);
}

function parseBody(body: string, type = ''): RecordedRequest['body'] {
  if (type.startsWith('application/x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(body));
  }
  try {
    const value: unknown = JSON.parse(body);
    return typeof value === 'object' && value !== null ? { ...value } : {};
  } catch {
    return {};
  }
}

function send(response: ServerResponse, { status = 200, headers, body }: StandInResponse): void {
  const { type, content } = encodeBody(body);
  const { req: request } = response;
  if (isStreamed(content)) {
    response.writeHead(status, { 'content-type': type, ...headers });
    pipeline(content, response, () => {});
  } else if (request.complete) {
    response.writeHead(status, { 'content-type': type, ...headers }).end(content);
  } else {
    // A client that is still uploading would lose the response if the connection closed right after
    // it.
    const length = Buffer.byteLength(content);
    response.writeHead(status, { 'content-type': type, 'content-length': length, ...headers });
    response.write(content);
    request.resume().once('end', () => response.end());
  }
}

/** Returns the content to send, and its type. */
export function encodeBody(body: StandInResponse['body']): {
  readonly type: string;
  readonly content: string | Uint8Array | ResponseChunks;
} {
  if (typeof body === 'string') return { type: 'text/html; charset=utf-8', content: body };
  if (body instanceof Uint8Array) return { type: 'application/octet-stream', content: body };
  if (isStreamed(body)) return { type: 'text/event-stream', content: body };
  return { type: 'application/json', content: body ? JSON.stringify(body) : '' };
}

export function isStreamed(body: StandInResponse['body']): body is ResponseChunks {
  return typeof body === 'object' && Symbol.asyncIterator in body;
}
