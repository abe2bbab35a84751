import { once } from 'node:events';
import { request } from 'node:http';
import { json } from 'node:stream/consumers';

/** The harness's browser plugin: the app shows web pages, and does there what it asks for. */
export interface AgentBrowser {
  /** Opens the address in the session's tab, and answers what came of it. */
  open(session: string, address: string): Promise<string>;
}

/** Nothing when the app has no browser for the agent. */
export async function mountBrowser(
  environment: Readonly<Record<string, string | undefined>>,
): Promise<AgentBrowser | undefined> {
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
    async open(sessionId, url) {
      const workspaceKey = `cwd:${process.cwd()}`;
      const args = { url };
      const answer = await post('', { sessionId, workspaceKey, action: 'navigate', args });
      const { result, error } = Object(answer);
      return result ? `${result.title || result.url}` : error.message;
    },
  };
}
