import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startAppServer } from '../../../peers/app-server/main.ts';
import { startAuthServer } from '../../../peers/auth-server/main.ts';
import { issueAccessToken } from '../../../peers/common/access-token.ts';
import { createKeyring } from '../../../peers/common/keyring.ts';
import { findTestUser } from '../../../peers/common/test-users.ts';
import { approveSignIn } from '../../../peers/mcp-server/approve-sign-in.ts';
import { startMcpServer } from '../../../peers/mcp-server/main.ts';
import { createCatalogList } from '../../../peers/mcp-server/services.ts';
import type { SessionManager } from '../../account/index.ts';
import { SIGNED_IN } from '../../account/test-session.ts';
import { resolveEnvironment } from '../../common/environment.ts';
import type { MessageOptions } from '../../platform/index.ts';
import { createCredentialStore } from '../encrypted-records.ts';
import { createConnectorRegistry } from './registry.ts';

/**
 * Starts the servers of a workspace, with Mei signed in, for tests and benchmarks. Each
 * `startRegistry` is like a restart of the app.
 */
export async function startTestWorkspace(owner: { after(end: () => Promise<void>): void }) {
  const authServer = await startAuthServer();
  const [external, internal, appServer] = await Promise.all([
    startMcpServer({ kind: 'external', authOrigin: authServer.origin }),
    startMcpServer({ kind: 'internal', authOrigin: authServer.origin }),
    startAppServer(),
  ]);
  const folder = mkdtempSync(join(tmpdir(), 'orvane-registry-'));
  const services = createCatalogList({ external, internal });
  appServer.catalog.offer(services);
  const environment = resolveEnvironment('development', {
    authOrigin: authServer.origin,
    appOrigin: appServer.origin,
    gatewayUrl: null,
    updateOrigin: null,
    clientId: 'orvane-desktop-test',
  });
  const world = {
    signedIn: 'mei' as string | null,
    /** Aborts when the user begins to sign out. */
    session: new AbortController(),
    browse: (url: string): Promise<unknown> => approveSignIn(url),
    /** Chooses a button of a message. */
    choose: ({ cancelIndex }: MessageOptions): number => cancelIndex,
    log: [] as string[],
    /** Called before the workspace's name is returned. */
    onWorkspaceRequest: async () => {},
  };
  const token = async () => {
    const user = findTestUser(world.signedIn);
    return user ? issueAccessToken(user, 3600) : null;
  };
  const session = {
    getState: () => ({
      ...SIGNED_IN,
      user: { id: world.signedIn },
      signal: world.session.signal,
    }),
    getOrganizationId: () => 'org-juniper',
    getAccessToken: token,
    refreshAccessToken: token,
  } as unknown as SessionManager;
  const keyring = createKeyring();
  const stops: (() => Promise<void>)[] = [];
  owner.after(async () => {
    await Promise.all(stops.map((stop) => stop()));
    const servers = [authServer, external, internal, appServer];
    await Promise.all(servers.map((server) => server.stop()));
    rmSync(folder, { recursive: true });
  });

  async function startRegistry(toolPollIntervalMs?: number) {
    const registry = createConnectorRegistry({
      userData: folder,
      secretStore: keyring,
      toolPollIntervalMs,
      locale: () => 'en',
      openExternal: async (url) => void (await world.browse(url)),
      showMessage: async (message) => world.choose(message),
      copyText: async () => {},
      raiseWindow() {},
      session,
      environment,
      getWorkspaceSlug: async () => {
        await world.onWorkspaceRequest();
        return 'juniper';
      },
      logger: (line) => world.log.push(line),
    });
    stops.push(registry.stop);
    await registry.start();
    return registry;
  }

  /** Counts a server's requests with an MCP method, an OAuth grant type or a path. */
  const count = (server: typeof external | typeof authServer, what: string) =>
    server.requests.filter(({ body, path }) => [body.method, body.grant_type, path].includes(what))
      .length;
  const credentials = createCredentialStore(folder, keyring);
  const grantsOf = () => credentials.keys().length;
  return {
    ...world,
    world,
    folder,
    credentials,
    appServer,
    authServer,
    external,
    internal,
    services,
    startRegistry,
    count,
    grantsOf,
  };
}
