export { type ChromeBridgeService, createChromeBridgeService } from './bridge-service.ts';
export { createChromeBrowserService } from './browser-service.ts';
export { createChromeLook } from './calls/look-client.ts';
export {
  registerChromeBridgeIpcHandlers,
  registerChromeConfirmIpcHandlers,
} from './page-requests.ts';
export { createChromeConfirmNotifier } from './session/confirm-notifier.ts';
