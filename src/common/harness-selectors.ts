/** By these the app knows the agent's page. The first is there once the page has begun. */
export const SIDEBAR_SELECTOR = '[data-ravk-sidebar-root]';
/** While the page begins, and for as long as it cannot. */
export const START_SCREEN_SELECTOR = '[data-ravk-boot]';
