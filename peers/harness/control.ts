import { readFileSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { LAUNCHES_FILE, type Launch, SCENARIOS_FILE } from './home.ts';
import type { AppTools, ToolCall, ToolServer } from './tools.ts';

/** A command that a test sends to the running stand-in. */
export type ControlRequest =
  | { readonly kind: 'print'; readonly stream: 'stdout' | 'stderr'; readonly line: string }
  | { readonly kind: 'exit'; readonly code: number }
  | ({ readonly kind: 'call' } & LocalServerRequest)
  | { readonly kind: 'tool-names'; readonly server: ToolServer }
  | ({ readonly kind: 'call-tool' } & ToolCall);

/** A request that the stand-in sends to one of the app's local servers. */
export interface LocalServerRequest {
  /**
   * Names the server's environment variables: "GATEWAY_BROKER" stands for RAVK_GATEWAY_BROKER_PORT.
   */
  readonly server: string;
  readonly method: string;
  readonly path: string;
  readonly body?: unknown;
  /** Sent in addition to the token and the content type. */
  readonly headers?: Readonly<Record<string, string>>;
  /** Disconnects after this number of events in an event stream. */
  readonly hangUpAfter?: number;
}

export interface LocalServerResponse {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  /** The pieces of the body, each with the time when it arrived, in milliseconds since 1970. */
  readonly chunks: readonly { readonly at: number; readonly text: string }[];
  /** Why the body was cut off. */
  readonly failure?: string;
}

export interface HarnessControl {
  print(stream: 'stdout' | 'stderr', line: string): Promise<void>;
  call(request: LocalServerRequest): Promise<LocalServerResponse>;
  /** Returns the names of the app's tools that the agent knows now. */
  toolNames(server: ToolServer): Promise<readonly string[]>;
  callTool(call: ToolCall): Promise<unknown>;
  exit(code: number): Promise<void>;
}

/** Sets the scenarios for every later start in this home. They replace `STANDIN_SCENARIO`. */
export function setScenarios(home: string, scenarios: string): void {
  writeFileSync(join(home, SCENARIOS_FILE), scenarios);
}

/** Returns all starts with the scenario "record", the latest last. */
export function readLaunches(home: string): readonly Launch[] {
  try {
    // The stand-in may still be writing the last line.
    const lines = readFileSync(join(home, LAUNCHES_FILE), 'utf8').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  } catch {
    return [];
  }
}

export function launchPort({ arguments: values }: Launch): number {
  return Number(values[values.indexOf('--port') + 1]);
}

export function createHarnessControl(launch: Launch): HarnessControl {
  const origin = `http://127.0.0.1:${launchPort(launch)}`;

  async function send(request: ControlRequest): Promise<string> {
    const entrance = await fetch(`${origin}/?token=${launch.token}`, { redirect: 'manual' });
    const cookie = entrance.headers.getSetCookie()[0]?.split(';')[0] ?? '';
    const body = JSON.stringify(request);
    const response = await fetch(`${origin}/__control`, {
      method: 'POST',
      headers: { cookie },
      body,
    });
    if (!response.ok) throw new Error(await response.text());
    return response.text();
  }

  return Object.freeze({
    async print(stream: 'stdout' | 'stderr', line: string): Promise<void> {
      await send({ kind: 'print', stream, line });
    },
    async call(request: LocalServerRequest): Promise<LocalServerResponse> {
      return JSON.parse(await send({ kind: 'call', ...request }));
    },
    async toolNames(server: ToolServer): Promise<readonly string[]> {
      return JSON.parse(await send({ kind: 'tool-names', server }));
    },
    async callTool(call: ToolCall): Promise<unknown> {
      return JSON.parse(await send({ kind: 'call-tool', ...call }));
    },
    async exit(code: number): Promise<void> {
      await send({ kind: 'exit', code });
    },
  });
}

/** Runs a command in the stand-in. */
export async function handleControlRequest(
  request: ControlRequest,
  response: ServerResponse,
  tools: () => Promise<AppTools>,
): Promise<unknown> {
  switch (request.kind) {
    case 'print':
      process[request.stream].write(`${request.line}\n`);
      return {};
    case 'exit':
      response.on('finish', () => process.exit(request.code));
      return {};
    case 'call':
      return callAppServer(request);
    case 'tool-names':
      return (await tools()).names(request.server);
    case 'call-tool':
      return (await tools()).call(request);
  }
}

async function callAppServer(request: LocalServerRequest): Promise<LocalServerResponse> {
  const { server, method, path, body, headers, hangUpAfter = Number.POSITIVE_INFINITY } = request;
  const port = process.env[`RAVK_${server}_PORT`];
  const token = process.env[`RAVK_${server}_TOKEN`];
  const response = await fetch(`http://127.0.0.1:${port}${path}`, {
    method,
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json', ...headers },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
  });

  const chunks: { at: number; text: string }[] = [];
  const result = { status: response.status, headers: Object.fromEntries(response.headers), chunks };
  try {
    let events = 0;
    for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      chunks.push({ at: Date.now(), text });
      events += text.split('\n\n').length - 1;
      if (events >= hangUpAfter) break;
    }
    return result;
  } catch (error) {
    return { ...result, failure: String(error) };
  }
}
