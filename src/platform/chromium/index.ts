export { type BrowserHost, type BrowserHostOptions, createBrowserHost } from './browser-host.ts';
export { windowClass } from './first-window.ts';
export type { BrowserKeychain } from './password-store.ts';
