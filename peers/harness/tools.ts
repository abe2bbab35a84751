import type { Client } from '@modelcontextprotocol/sdk/client/index.js';

/** The app's tool servers. Each has the variables RAVK_{name}_PORT and RAVK_{name}_TOKEN. */
const SERVERS = ['CONNECTORS_BRIDGE', 'CHROME_MCP'] as const;
export type ToolServer = (typeof SERVERS)[number];

export interface ToolCall {
  readonly server: ToolServer;
  readonly name: string;
  readonly values: Record<string, unknown>;
  /** Metadata of the call, such as the conversation that it belongs to. */
  readonly meta?: Record<string, unknown>;
}

/** The app's tools, as far as the agent knows them now. */
export interface AppTools {
  names(server: ToolServer): readonly string[];
  /** Waits without a timeout: a tool may wait for the user. */
  call(call: ToolCall, signal?: AbortSignal): Promise<unknown>;
}

/** The MCP client requires a timeout. This is the longest one that a timer supports. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1;

/** Connects to the tool servers that the app has started. Their lists of tools stay current. */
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
      const options = { timeout: MAX_TIMEOUT_MS, ...(signal && { signal }) };
      const call = { name, arguments: values, ...(meta && { _meta: meta }) };
      return clients.get(server)?.callTool(call, undefined, options);
    },
  };
}

async function connect(url: string, changed: (names: readonly string[]) => void): Promise<Client> {
  // Loaded here, because a start without tools does not need these packages.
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
