export { type BrowserHost, type BrowserHostOptions, createBrowserHost } from './browser-host.ts';
