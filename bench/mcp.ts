// Measures tool calls to the app's MCP server, against a server built with the official SDK. Both
// have the same tools, and run in separate processes.
import { fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { Agent, createServer, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { listen } from '../peers/common/listen.ts';
import { createConnectorsBridge } from '../src/harness/index.ts';
import { median, printMeasurement } from './measurements.ts';

interface Tools {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** Milliseconds for single calls. */
  readonly single: number[];
  /** Milliseconds for many calls, 16 of them in parallel. */
  readonly parallel: number[];
}

const TOOLS = Array.from({ length: 40 }, (_, index) => ({
  name: `calendar_tool_${index}`,
  description: 'Finds appointments by their words, people and days.',
  inputSchema: { type: 'object' as const, properties: { words: { type: 'string' } } },
}));
const RESULT = {
  content: [{ type: 'text' as const, text: 'Nothing today. '.repeat(20) }],
  isError: false,
};
const AT_ONCE = 16;
const agent = new Agent({ keepAlive: true, maxSockets: AT_ONCE });

export async function measureMcpTools(): Promise<void> {
  const servers = ['ours', 'sdk'].map((role) => fork(import.meta.filename, [role]));
  try {
    const [ours, sdk] = await Promise.all(
      servers.map(async (server) => connect((await once(server, 'message'))[0])),
    );
    if (!ours || !sdk) return;
    for (let round = 0; round < 12; round += 1) {
      for (const tools of [ours, sdk]) await measure(tools);
    }
    // The first rounds only warm the servers up.
    const [mine, theirs] = [ours, sdk].map(({ single, parallel }) => ({
      single: median(single.slice(single.length / 4)),
      parallel: median(parallel.slice(parallel.length / 4)),
    }));
    if (!mine || !theirs) return;
    const times = (theirs.parallel / mine.parallel).toFixed(1);
    printMeasurement(
      '16 parallel tool calls',
      `${times} times as fast as the SDK`,
      'at least 2 times',
    );
    const figure = `${mine.single.toFixed(2)} ms, the SDK ${theirs.single.toFixed(2)} ms`;
    printMeasurement('a single tool call', figure, 'faster');
  } finally {
    agent.destroy();
    for (const server of servers) server.kill();
  }
}

async function connect(url: string): Promise<Tools> {
  const headers = {
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
    'mcp-protocol-version': '2025-06-18',
  };
  const clientInfo = { name: 'bench', version: '1' };
  const params = { protocolVersion: '2025-06-18', capabilities: {}, clientInfo };
  const { session } = await post({ url, headers }, 'initialize', params);
  const all = session ? { ...headers, 'mcp-session-id': session } : headers;
  return { url, headers: all, single: [], parallel: [] };
}

async function measure(tools: Tools): Promise<void> {
  for (let call = 0; call < 100; call += 1) {
    const startedAt = performance.now();
    await callTool(tools);
    tools.single.push(performance.now() - startedAt);
  }
  const startedAt = performance.now();
  let left = 1600;
  const caller = async () => {
    while (left > 0) {
      left -= 1;
      await callTool(tools);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, caller));
  tools.parallel.push(performance.now() - startedAt);
}

async function callTool(tools: Tools): Promise<void> {
  const params = { name: 'calendar_tool_7', arguments: { words: 'lunch' } };
  const { body } = await post(tools, 'tools/call', params);
  if (!body.includes('Nothing today.')) throw new Error(`The tool returned ${body}`);
}

async function post(
  { url, headers }: Pick<Tools, 'url' | 'headers'>,
  method: string,
  params: object,
) {
  const call = request(url, { method: 'POST', headers, agent });
  call.end(JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }));
  const [response] = await once(call, 'response');
  return { body: await text(response), session: response.headers['mcp-session-id'] };
}

async function serveOurs(): Promise<string> {
  const bridge = createConnectorsBridge({ onToolCall: async () => RESULT });
  bridge.setTools(TOOLS);
  return (await bridge.start()).url;
}

async function serveWithSdk(): Promise<string> {
  const server = new Server({ name: 'sdk', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, async () => ({ tools: TOOLS }));
  server.setRequestHandler(CallToolRequestSchema, async () => RESULT);
  const transport = new StreamableHTTPServerTransport({
    sessionIdGenerator: randomUUID,
    enableJsonResponse: true,
  });
  await server.connect(transport);
  const port = await listen(
    createServer((call, response) => transport.handleRequest(call, response)),
  );
  return `http://127.0.0.1:${port}/mcp`;
}

if (import.meta.main) {
  const role = process.argv[2];
  if (role === 'ours') process.send?.(await serveOurs());
  else if (role === 'sdk') process.send?.(await serveWithSdk());
}
