export { type BrowserHost, type BrowserHostOptions, createBrowserHost } from './browser-host.ts';
export { windowClass } from './start/first-window.ts';
export type { BrowserKeychain } from './start/password-store.ts';
