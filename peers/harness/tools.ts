import type { Client } from '@modelcontextprotocol/sdk/client/index.js';

/** The app's tool servers, by the middle of their variables' names. */
const SERVERS = ['CONNECTORS_BRIDGE', 'CHROME_MCP'] as const;
export type ToolServer = (typeof SERVERS)[number];

export interface ToolCall {
  readonly server: ToolServer;
  readonly name: string;
  readonly values: Record<string, unknown>;
  /** Said beside the arguments, such as for whom it is called. */
  readonly meta?: Record<string, unknown>;
}

/** The tools that live in the app, as the agent knows them now. */
export interface AppTools {
  names(server: ToolServer): readonly string[];
  /** However long a person takes for what the tool leaves to them. */
  call(call: ToolCall, signal?: AbortSignal): Promise<unknown>;
}

/** The longest that a timer can wait. */
const NO_LIMIT_MS = 2 ** 31 - 1;

/** Connects to those servers that the app has, and follows their changes until the process ends. */
export async function connectAppTools(
  environment: Readonly<Record<string, string | undefined>>,
): Promise<AppTools> {
  const clients = new Map<ToolServer, Client>();
  const known = new Map<ToolServer, readonly string[]>();
  for (const server of SERVERS) {
    const port = environment[`RAVK_${server}_PORT`];
    const token = environment[`RAVK_${server}_TOKEN`];
    if (!port || !token) continue;
    const url = `http://127.0.0.1:${port}/${token}/mcp`;
    try {
      clients.set(server, await connect(url, (names) => known.set(server, names)));
    } catch (error) {
      console.error(`The tools of ${server} could not be reached: ${error}`);
    }
  }

  return {
    names: (server) => known.get(server) ?? [],
    async call({ server, name, values, meta }, signal) {
      const options = { timeout: NO_LIMIT_MS, ...(signal && { signal }) };
      const call = { name, arguments: values, ...(meta && { _meta: meta }) };
      return clients.get(server)?.callTool(call, undefined, options);
    },
  };
}

async function connect(url: string, changed: (names: readonly string[]) => void): Promise<Client> {
  // Only now: a start without tools need not wait for the packages.
  const [{ Client }, { StreamableHTTPClientTransport }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/streamableHttp.js'),
  ]);
  const client = new Client(
    { name: 'harness', version: '1' },
    {
      listChanged: {
        tools: { onChanged: (_, tools) => changed(tools?.map(({ name }) => name) ?? []) },
      },
    },
  );
  await client.connect(new StreamableHTTPClientTransport(new URL(url)));
  changed((await client.listTools()).tools.map(({ name }) => name));
  return client;
}
