export type { BrowserHost, BrowserHostOptions } from './browser-host.ts';
