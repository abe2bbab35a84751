import { once } from 'node:events';
import { request } from 'node:http';
import { json } from 'node:stream/consumers';
import type { SessionTitle } from './page/protocol.ts';
import type { AppTools } from './tools.ts';

/** What the agent does between a question and its answer. */
export interface Turn {
  readonly session: SessionTitle;
  /** Counted in its conversation. */
  readonly number: number;
}

/** The harness's browser plugin: the app shows web pages, and does there what it asks for. */
export interface BrowserPlugin {
  /** Opens the address in the browser that the person has chosen, and answers what came of it. */
  open(turn: Turn, address: string, signal: AbortSignal): Promise<string>;
  turnEnded(turn: Turn): Promise<void>;
}

/** Nothing when the app has no browser for the agent. */
export async function createBrowserPlugin(
  environment: Readonly<Record<string, string | undefined>>,
  tools: Promise<AppTools>,
): Promise<BrowserPlugin | undefined> {
  const port = environment.RAVK_BROWSER_USE_PORT;
  const token = environment.RAVK_BROWSER_USE_TOKEN;
  if (!port || !token) return undefined;

  /** Without a limit: a person may need long for what the agent leaves to them. */
  async function post(path: string, body: object): Promise<unknown> {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    const sent = request({ port, path: `/v1/agent-browser${path}`, method: 'POST', headers });
    sent.end(JSON.stringify(body));
    const [response] = await once(sent, 'response');
    return json(response);
  }

  // Tabs of an earlier plugin are of no use to this one.
  await post('/lifecycle', { event: 'provider-started' });
  return {
    async open(turn, url, signal) {
      const { names, call } = await tools;
      // The app lists them while that is the person's choice.
      if (names('CHROME_MCP').includes('navigate')) {
        const meta = { [CALLER]: callerOf(turn) };
        const values = { url };
        const answer = await call({ server: 'CHROME_MCP', name: 'navigate', values, meta }, signal);
        const [content] = Object(answer).content;
        return /^Tab \d+: (.*)$/m.exec(content.text)?.[1] ?? content.text;
      }
      const sessionId = turn.session.id;
      const workspaceKey = `cwd:${process.cwd()}`;
      const args = { url };
      const answer = await post('', { sessionId, workspaceKey, action: 'navigate', args });
      const { result, error } = Object(answer);
      return result ? `${result.title || result.url}` : error.message;
    },
    async turnEnded({ session, number }) {
      await post('/lifecycle', { event: 'turn-ended', sessionId: session.id, turn: number });
    },
  };
}

const CALLER = 'zenu.orvane.desk/browser';

/** For whom a tool of the person's Chrome is called. */
function callerOf({ session, number }: Turn): object {
  const { id: sessionId, title } = session;
  return { sessionId, title, automation: false, turn: number, workspace: process.cwd() };
}
