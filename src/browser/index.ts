export type { BrowserGuests } from './guests/browser-guests.ts';
export { registerBrowserIpcHandlers } from './guests/page-requests.ts';
export { browserIdentityOf } from './guests/partition-names.ts';
export { createSidebarBrowser } from './guests/sidebar-browser.ts';
export type { AgentBrowserLifecycleEvent } from './tabs/agent-requests.ts';
export { createDesktopAgentTabs } from './tabs/desktop-agent-tabs.ts';
export { registerAgentBrowserIpcHandlers } from './tabs/page-requests.ts';
export { createAgentBrowserRpcServer } from './tabs/rpc-server.ts';
export { originOf, secureWindow } from './window-security.ts';
