import type { createGatewayStatusBridge, createSessionBridge } from '../../../src/account/page.ts';
import type { createPageGlobals } from '../../../src/page-bridge/globals.ts';
import type { WebViewElement } from '../../../src/page-bridge/web-view/element.ts';

interface PendingSessions {
  takePendingSession(): Promise<string | null>;
  onOpenSession(listener: () => void): () => void;
}

interface Shortcut {
  onToggle(listener: () => void): () => void;
}

/**
 * What this page uses of the globals that the desktop app gives it. Opened in a browser of its own
 * it has none of them.
 */
declare global {
  interface HTMLElementTagNameMap {
    webview: WebViewElement;
  }

  var ravkDesktop: ReturnType<typeof createPageGlobals>['ravkDesktop'] | undefined;
  var ravkSession: ReturnType<typeof createSessionBridge> | undefined;
  var ravkGatewayStatus: ReturnType<typeof createGatewayStatusBridge> | undefined;
  var __RAVK_LOCALE__: ReturnType<typeof createPageGlobals>['__RAVK_LOCALE__'] | undefined;
  var ravkAutomation: PendingSessions | undefined;
  var ravkQuestionNotifications: PendingSessions | undefined;
  var ravkSettingsShortcut: Shortcut | undefined;
  var ravkSidebarShortcut: Shortcut | undefined;
  /** The other way round: what the app's menu finds on this page. */
  var __orvaneAiSessionExport: { open(): void } | undefined;
}
