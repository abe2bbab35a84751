import { type SessionManager, signedInState, signedInUserId } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import type { SendHttpRequest } from '../../common/http-request.ts';
import type { Log } from '../../common/log.ts';
import { CONNECT_PHASE_TIMEOUT_MS } from '../mcp/exchange.ts';
import type { PersonalConnectorStore } from '../personal-connectors.ts';
import type { ConnectorOwner } from '../storage-key.ts';
import { deskCatalogUrl, fetchDeskCatalog } from './catalog.ts';
import {
  type ConnectorDescriptor,
  connectorFromCatalog,
  connectorFromPersonal,
} from './descriptor.ts';

/** Lists the connectors of the signed-in user: the workspace's services, and the user's own. */
export interface ConnectorDirectory {
  /** Undefined if nobody is signed in. */
  readonly owner: PersonalOwner | undefined;
  /** Returns the user's own connectors. Empty if their file is damaged. */
  personal(): readonly ConnectorDescriptor[];
  /** True if that file was damaged when it was last read. */
  readonly personalDamaged: boolean;
  /** Loads the workspace's catalog, and adds the user's own connectors. Never rejects. */
  load(): Promise<CatalogLoad>;
}

export interface PersonalOwner extends ConnectorOwner {
  /** Key for the user's own connectors. */
  readonly key: string;
}

export type CatalogLoad =
  | { readonly kind: 'ok'; readonly connectors: readonly ConnectorDescriptor[] }
  | { readonly kind: 'unavailable'; readonly message: string };

export interface ConnectorDirectoryOptions {
  readonly session: Pick<SessionManager, 'getState' | 'getOrganizationId' | 'getAccessToken'>;
  readonly getWorkspaceSlug: () => Promise<string | null>;
  readonly appOrigin: string;
  readonly personalConnectors: Pick<PersonalConnectorStore, 'list'>;
  readonly request: SendHttpRequest;
  readonly log: Log;
}

const SIGNED_OUT = unavailable('the user has signed out');

export function createConnectorDirectory(options: ConnectorDirectoryOptions): ConnectorDirectory {
  const { session, personalConnectors, appOrigin, request, log } = options;
  let damagedOwner: string | undefined;

  function currentOwner(): PersonalOwner | undefined {
    const userId = signedInUserId(session);
    const organizationId = session.getOrganizationId();
    if (!userId || !organizationId) return undefined;
    return { userId, organizationId, key: JSON.stringify([userId, organizationId]) };
  }

  function personalOf(owner: PersonalOwner): readonly ConnectorDescriptor[] {
    try {
      const rows = personalConnectors.list(owner.key);
      damagedOwner = undefined;
      return rows.map((row) => connectorFromPersonal(row, owner));
    } catch {
      // The error's message is left out, because it contains the path.
      if (damagedOwner !== owner.key) {
        log('personal catalog unavailable: stage=read-local-config');
      }
      damagedOwner = owner.key;
      return [];
    }
  }

  async function load(): Promise<CatalogLoad> {
    const accessToken = await session.getAccessToken();
    if (!accessToken) return unavailable('no live human access token');
    if (!signedInUserId(session)) return unavailable('the signed-in user is not known');
    const owner = currentOwner();
    if (!owner) return unavailable('the session names no organization');
    const slug = await options.getWorkspaceSlug();
    if (!slug) return unavailable('no workspace slug from /api/workspace');
    // Read only now, because a change of the workspace replaces the signal.
    const signal = signedInState(session)?.signal;
    if (!signal || currentOwner()?.key !== owner.key) return SIGNED_OUT;
    const url = deskCatalogUrl(appOrigin, slug);
    if (!url) return unavailable('the workspace slug cannot be part of a URL');
    const catalog = await fetchDeskCatalog({
      url,
      accessToken,
      timeoutMs: CONNECT_PHASE_TIMEOUT_MS,
      request,
      signal,
    });
    if (signal.aborted) return SIGNED_OUT;
    if (catalog.kind !== 'ok') return catalog;

    const { services } = catalog;
    const internal = services.filter(({ kind }) => kind === 'internal').map(({ url }) => url);
    const origins = new Set(internal.map(urlOrigin));
    return {
      kind: 'ok',
      connectors: [
        ...services.map((service) => connectorFromCatalog(service, owner)),
        // The workspace's own servers accept only the user's sign-in to this app.
        ...personalOf(owner).filter(({ mcpUrl }) => !origins.has(urlOrigin(mcpUrl))),
      ],
    };
  }

  return Object.freeze<ConnectorDirectory>({
    get owner() {
      return currentOwner();
    },
    personal() {
      const owner = currentOwner();
      return owner ? personalOf(owner) : [];
    },
    get personalDamaged() {
      return damagedOwner !== undefined && damagedOwner === currentOwner()?.key;
    },
    load: () => load().catch((error: unknown) => unavailable(describeError(error))),
  });
}

export function urlOrigin(url: string): string {
  return new URL(url).origin;
}

function unavailable(message: string): CatalogLoad {
  return { kind: 'unavailable', message };
}
