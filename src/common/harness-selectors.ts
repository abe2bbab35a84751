/** Selector for the sidebar of the agent's page. It exists once the page has started. */
export const SIDEBAR_SELECTOR = '[data-ravk-sidebar-root]';
/** Selector for the start screen of the agent's page. It stays if the page fails to start. */
export const START_SCREEN_SELECTOR = '[data-ravk-boot]';
