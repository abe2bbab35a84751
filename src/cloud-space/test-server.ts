import type { AppServerAccess } from '../account/index.ts';
import { createScriptedSession, SIGNED_IN } from '../account/test-session.ts';

type Answer = readonly [status: number, body?: unknown] | 'no connection';

/** Creates a fake app server for tests. It answers by method and path, and records the requests. */
export function createScriptedServer(
  answer: (call: string) => Answer | Promise<Answer>,
  known: { readonly workspaceName?: string } = {},
) {
  const asked: string[] = [];
  const signedIn = { ...SIGNED_IN, workspaceSlug: 'juniper', workspaceName: known.workspaceName };
  const { session, change } = createScriptedSession(signedIn);
  const access: AppServerAccess = {
    appOrigin: 'https://app.test/',
    session,
    async request(url, { method, body, signal, maxBytes = 32 * 1024 * 1024 }) {
      const path = url.replace('https://app.test', '').replace('/s/juniper/api', '');
      asked.push([method, path, body].filter(Boolean).join(' '));
      const result = await Promise.race([
        answer(`${method} ${path.replace(/\?.*/, '')}`),
        new Promise<never>((_, reject) => {
          signal?.addEventListener('abort', () => reject(signal.reason));
        }),
      ]);
      if (result === 'no connection') throw new Error(result);
      const [status, content] = result;
      const text = JSON.stringify(content ?? {});
      if (Buffer.byteLength(text) > maxBytes) throw new Error('The response is too long');
      return { status, text: async () => text };
    },
  };
  return {
    access,
    asked,
    beginSignOut: session.beginSignOut,
    moveTo(workspaceSlug: string | undefined) {
      change({ ...signedIn, workspaceSlug });
    },
  };
}
