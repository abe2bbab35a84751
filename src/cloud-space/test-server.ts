import type { AppServerAccess } from '../account/index.ts';
import { createScriptedSession, SIGNED_IN } from '../account/test-session.ts';

type ScriptedResponse = readonly [status: number, body?: unknown] | 'no connection';

/** Creates a fake app server for tests. `respond` gets the method and path of each request. */
export function createScriptedServer(
  respond: (call: string) => ScriptedResponse | Promise<ScriptedResponse>,
  { workspaceName }: { readonly workspaceName?: string } = {},
) {
  const requests: string[] = [];
  const signedIn = { ...SIGNED_IN, workspaceSlug: 'juniper', workspaceName };
  const { session, change } = createScriptedSession(signedIn);
  const access: AppServerAccess = {
    appOrigin: 'https://app.test/',
    session,
    async request(url, { method, body, signal } = {}) {
      const path = url.replace('https://app.test', '').replace('/s/juniper/api', '');
      requests.push([method, path, body].filter(Boolean).join(' '));
      const result = await Promise.race([
        respond(`${method} ${path.replace(/\?.*/, '')}`),
        new Promise<never>((_, reject) => {
          signal?.addEventListener('abort', () => reject(signal.reason));
        }),
      ]);
      if (result === 'no connection') throw new Error(result);
      const [status, content] = result;
      return new Response(JSON.stringify(content ?? {}), { status });
    },
  };
  return {
    access,
    requests,
    beginSignOut: session.beginSignOut,
    moveTo(workspaceSlug: string | undefined) {
      change({ ...signedIn, workspaceSlug });
    },
  };
}
