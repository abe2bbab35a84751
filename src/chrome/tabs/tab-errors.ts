import { AgentBrowserError } from '../../page-automation/index.ts';
import type { ChromeBridgeStatus } from '../link/status.ts';
import { ChromeToolError } from '../tool-error.ts';

const UNAVAILABLE_TEXT = {
  'host-missing': 'the Orvane AI local component for Chrome is not installed (未安装本地组件)',
  'extension-not-connected':
    'Chrome is not running, or the Orvane AI extension is not loaded in it (Chrome 未运行或扩展未加载)',
  'extension-outdated':
    'the Orvane AI extension in Chrome is not the version this app ships; it reloads itself, or reload it in chrome://extensions (扩展版本不一致)',
  'not-designated-profile':
    'the Chrome profile that is connected is not the one chosen for Orvane AI (连接的不是指定的 Chrome 用户配置)',
  'policy-blocked': "Chrome's policy blocks the Orvane AI extension (扩展被策略禁用)",
} as const;

export type ChromeUnavailableReason = keyof typeof UNAVAILABLE_TEXT;

export function unavailableReasonOf({
  state,
  problem,
}: Pick<ChromeBridgeStatus, 'state' | 'problem'>): ChromeUnavailableReason {
  switch (problem) {
    case 'policy-blocked':
    case 'extension-outdated':
    case 'not-designated-profile':
      return problem;
  }
  return state === 'host-missing' ? state : 'extension-not-connected';
}

export function chromeUnavailable(reason: ChromeUnavailableReason): ChromeToolError {
  return new ChromeToolError(
    'chrome-unavailable',
    `[${reason}] The user chose Chrome for browser use, but Chrome cannot be used now: ${UNAVAILABLE_TEXT[reason]}. Nothing was done. Tell the user to finish the setup in Orvane AI 设置 → 浏览器操作 (or switch to the built-in browser there), then try again. Do not try another way to open the page.`,
  );
}

const OWNED_TEXT = {
  'sidebar-owned':
    'is being used by a conversation in the Orvane AI side panel in Chrome, and a tab belongs to one of them at a time, so it is not yours and nothing was done there. Do not retry it. Tell the user the tab is in use in the Chrome side panel (once they stop or close that conversation they can drag the tab into your group again), or open the page in a new tab with tabs_create.',
  'desk-owned':
    'belongs to a session of the Orvane AI desktop app, so the side panel cannot use it and nothing was done there. Do not retry it. Tell the user that page is being worked on in the Orvane AI desktop app (they can follow it there), or open the page in a new tab with tabs_create.',
} as const;

/**
 * The tab belongs to a session of the extension's side panel, or to another session of this app.
 */
export type ChromeTabOwnedCode = keyof typeof OWNED_TEXT;

export function isTabOwnedCode(code: unknown): code is ChromeTabOwnedCode {
  return Object.hasOwn(OWNED_TEXT, String(code));
}

export function chromeTabOwnedError(code: ChromeTabOwnedCode, tabId?: number): ChromeToolError {
  const which = tabId === undefined ? 'this tab' : `tab ${tabId}`;
  return new ChromeToolError(code, `${which} ${OWNED_TEXT[code]}`);
}

export function userTabError(tabId?: number): ChromeToolError {
  const which = tabId === undefined ? 'that tab' : `tab ${tabId}`;
  return new ChromeToolError(
    'user-tab',
    `${which} is the user's own tab (they brought it into this conversation: the page they started on, or one they dragged into the group), so you may not close it and it was left open. Only tabs you opened yourself can be closed. If you are done with it, just stop using it and tell the user; they can hand it back (交还) by dragging it out of the tab group. Do not retry tabs_close on it.`,
  );
}

const SITE_TEXT = {
  'site-blocked':
    "the user's settings in the Orvane AI Chrome extension block this site (禁止), so nothing was done there. This is final: do not retry, do not try other addresses of the same site. Tell the user the site is blocked and can be changed in Orvane AI 扩展的设置（权限）, and continue without it.",
  'site-read-only':
    "this site is read-only (只读) in the Orvane AI Chrome extension's settings: you may read it, but acting on the page is refused, and nothing was done. Do not retry the action. Tell the user what you wanted to do so they can do it themselves, or change the site to 可操作 in Orvane AI 扩展的设置（权限）.",
} as const;

/**
 * Returns the error for a refusal by the extension's website rules, or undefined for other codes.
 */
export function extensionSiteRefusal(code: unknown): AgentBrowserError | undefined {
  if (code !== 'site-blocked' && code !== 'site-read-only') return undefined;
  return new AgentBrowserError(code, SITE_TEXT[code]);
}

export function notInGroupError(tabId: number): ChromeToolError {
  return new ChromeToolError(
    'not-in-group',
    `tab ${tabId} is not in this session's Chrome tab group (it was closed, or the user moved it out of the group, which takes it away from you). Call tabs_context to see the tabs you may use.`,
  );
}

export function invalidTabIdError(): ChromeToolError {
  return new ChromeToolError('bad-request', 'tabId must be a tab id from tabs_context');
}
