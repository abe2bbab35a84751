import { once } from 'node:events';
import { request } from 'node:http';
import { json } from 'node:stream/consumers';
import type { SessionTitle } from './page/protocol.ts';
import type { ToolResult } from './tool-results.ts';
import type { AppTools } from './tools.ts';

/** One question of a conversation, until its reply is complete. */
export interface Turn {
  readonly session: SessionTitle;
  /** Counted within the conversation. */
  readonly number: number;
}

/** The harness's browser plugin. The app shows the pages, and acts on them when the plugin asks. */
export interface BrowserPlugin {
  /** Opens the address in the browser that the user has chosen. */
  open(turn: Turn, address: string, signal: AbortSignal): Promise<ToolResult>;
  turnEnded(turn: Turn): Promise<void>;
  /**
   * Closes the pages of a conversation. The app keeps pages for only three conversations at once.
   */
  sessionEnded(sessionId: string): Promise<void>;
}

/** Returns undefined if the app offers no browser to the agent. */
export async function createBrowserPlugin(
  environment: Readonly<Record<string, string | undefined>>,
  tools: () => Promise<AppTools>,
): Promise<BrowserPlugin | undefined> {
  const port = environment.RAVK_BROWSER_USE_PORT;
  const token = environment.RAVK_BROWSER_USE_TOKEN;
  if (!port || !token) return undefined;

  /** Waits without a timeout: the user may need long for what the agent leaves to them. */
  async function post(path: string, body: object): Promise<unknown> {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    const sent = request({ port, path: `/v1/agent-browser${path}`, method: 'POST', headers });
    sent.end(JSON.stringify(body));
    const [response] = await once(sent, 'response');
    return json(response);
  }

  async function act(turn: Turn, action: string, args: object) {
    const sessionId = turn.session.id;
    const workspaceKey = `cwd:${process.cwd()}`;
    return Object(await post('', { sessionId, workspaceKey, action, args }));
  }

  async function openInChrome(
    turn: Turn,
    url: string,
    signal: AbortSignal,
    { call }: AppTools,
  ): Promise<ToolResult> {
    const meta = { [CALLER]: describeCaller(turn) };
    const values = { url };
    const result = await call({ server: 'CHROME_MCP', name: 'navigate', values, meta }, signal);
    const [{ text }] = Object(result).content;
    const title = /^Tab \d+: (.*)$/m.exec(text)?.[1];
    return title ? { tool: 'browser', title } : { tool: 'browser', error: text };
  }

  // Ends the tabs of an earlier harness.
  await post('/lifecycle', { event: 'provider-started' });
  return {
    async open(turn, url, signal) {
      const known = await tools();
      // The app lists these tools only while the user has chosen Chrome.
      if (known.names('CHROME_MCP').includes('navigate')) {
        return openInChrome(turn, url, signal, known);
      }
      const navigate = () => act(turn, 'navigate', { url });
      let response = await navigate();
      // The app reports once that an earlier page of the conversation is gone.
      if (response.error?.code === 'tab-crashed') response = await navigate();
      const { result, error } = response;
      if (!result) return { tool: 'browser', error: error.message };
      const title = result.title || result.url;
      const { result: table } = await act(turn, 'read_table', {});
      if (!table) return { tool: 'browser', title };
      const rows = table.rows.map(({ cells }: { cells: readonly string[] }) => cells);
      return { tool: 'browser', title, rows };
    },
    async turnEnded({ session, number }) {
      await post('/lifecycle', { event: 'turn-ended', sessionId: session.id, turn: number });
    },
    async sessionEnded(sessionId) {
      await post('/lifecycle', { event: 'session-ended', sessionId });
    },
  };
}

const CALLER = 'zenu.orvane.desk/browser';

/** Returns the metadata that tells the app which conversation calls a tool of the user's Chrome. */
function describeCaller({ session, number }: Turn): object {
  const { id: sessionId, title } = session;
  return { sessionId, title, automation: false, turn: number, workspace: process.cwd() };
}
