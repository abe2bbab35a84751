import type { AppServerAccess } from '../account/index.ts';

type Answer = readonly [status: number, body?: unknown] | 'no connection';

/** Creates a fake app server for tests. It answers by method and path, and records the requests. */
export function createScriptedServer(
  answer: (call: string) => Answer | Promise<Answer>,
  known: { readonly workspaceName?: string } = {},
) {
  const asked: string[] = [];
  let slug: string | undefined = 'juniper';
  const access: AppServerAccess = {
    appOrigin: 'https://app.test/',
    session: {
      getState: () => ({
        status: 'signed-in',
        user: { id: 'ann' },
        workspaceSlug: slug,
        workspaceName: known.workspaceName,
        organizationName: undefined,
      }),
      getAccessToken: async () => 'token',
      refreshAccessToken: async () => null,
    },
    async request(url, { method, body, signal }) {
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
      return { status, text: async () => JSON.stringify(content ?? {}) };
    },
  };
  return {
    access,
    asked,
    moveTo(next: string | undefined) {
      slug = next;
    },
  };
}
