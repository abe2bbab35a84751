export { registerConnectorIpcHandlers } from './page-requests.ts';
export {
  DEV_CONNECTOR_POLL_VARIABLE,
  developmentToolPollInterval,
} from './registry/poll-interval.ts';
export { TOOL_POLL_INTERVAL_MS } from './registry/polling.ts';
export { createConnectorRegistry } from './registry/registry.ts';
