import type { createSessionBridge } from '../../../src/account/page.ts';
import type { createPageGlobals } from '../../../src/page-bridge/globals.ts';
import type { WebViewElement } from '../../../src/page-bridge/web-view/element.ts';

interface PendingSessions {
  takePendingSession(): Promise<string | null>;
  onOpenSession(listener: () => void): () => void;
}

/** Who has a tab of the agent's; with a reason when the agent has asked for the person. */
export interface AgentTabLock {
  readonly lease: string;
  readonly holder: 'agent' | 'user';
  readonly handoff?: {
    readonly reason: 'login' | 'captcha' | 'decision';
    readonly details?: string;
  };
}
export interface AgentBrowser {
  /** From now on this page shows the agent's tabs. */
  host(): Promise<void>;
  onOpen(listener: (tab: { readonly lease: string; readonly partition: string }) => void): void;
  onClose(listener: (tab: { readonly lease: string }) => void): void;
  onLock(listener: (lock: AgentTabLock) => void): void;
  takeOver(lease: string): Promise<boolean>;
  giveBack(lease: string): Promise<boolean>;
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

  var ravkDesktop:
    | (ReturnType<typeof createPageGlobals>['ravkDesktop'] & { agentBrowser?: AgentBrowser })
    | undefined;
  var ravkSession: ReturnType<typeof createSessionBridge> | undefined;
  var __RAVK_LOCALE__: ReturnType<typeof createPageGlobals>['__RAVK_LOCALE__'] | undefined;
  var ravkAutomation: PendingSessions | undefined;
  var ravkQuestionNotifications: PendingSessions | undefined;
  var ravkSettingsShortcut: Shortcut | undefined;
  var ravkSidebarShortcut: Shortcut | undefined;
  /** The other way round: what the app's menu finds on this page. */
  var __orvaneAiSessionExport: { open(): void } | undefined;
}
