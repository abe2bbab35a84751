export { type ChromeBridgeService, createChromeBridgeService } from './bridge-service.ts';
export { createChromeBrowserService } from './browser-service.ts';
export {
  registerChromeBridgeIpcHandlers,
  registerChromeConfirmIpcHandlers,
} from './page-requests.ts';
export { createChromeConfirmNotifier } from './session/confirm-notifier.ts';
export { createChromeLook } from './tools/look-client.ts';
