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
 * The desktop app's globals that this page uses. In an ordinary browser, the page has none of them.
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
  /** Defined by this page, for the app's menu. */
  var __orvaneAiSessionExport: { open(): void } | undefined;
}
