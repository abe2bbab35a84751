import { unavailable } from '../common/faults.ts';
import type { CatalogService } from '../mcp-server/services.ts';
import { membersOnly } from './server-module.ts';

const CATALOG = 'GET /s/:slug/api/desk/mcp-catalog';

const SCENARIOS = {
  'catalog-unavailable': {
    about: 'the catalog of services cannot be read',
    on: CATALOG,
    response: unavailable,
  },
} as const;

/** Creates the catalog of the services that members of the workspace can connect. */
export function createCatalog(services: readonly CatalogService[] = []) {
  let offered = services;
  return {
    scenarios: SCENARIOS,
    routes: { [CATALOG]: membersOnly(() => ({ body: { services: offered } })) },
    /** Replaces the services. */
    offer(replacement: readonly CatalogService[]): void {
      offered = replacement;
    },
  };
}
