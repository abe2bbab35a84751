import { isHarnessUrl, isWebAddress } from '../common/page-address.ts';
import type { Page, PermissionRequest } from '../platform/index.ts';

export interface WindowSecurityOptions {
  /** Whether the address belongs to the harness that runs now. */
  isRunningHarness(address: string): boolean;
  openExternal(address: string): void;
  /** For what the harness's page opens of its own in a new window. */
  openWindow(address: string): void;
}

/**
 * A page can move the main window only within the running harness. A page on another loopback port
 * would gain the harness page's powers, so it goes to the system browser like any web page.
 */
export function secureWindow(page: Page, options: WindowSecurityOptions): void {
  const openElsewhere = (address: string) => {
    if (isWebAddress(address)) options.openExternal(address);
  };
  page.onNavigation((event) => {
    if (options.isRunningHarness(event.address)) return;
    event.preventDefault();
    openElsewhere(event.address);
  });
  page.onNewWindow((address) => {
    if (options.isRunningHarness(address)) options.openWindow(address);
    else openElsewhere(address);
  });
  page.setPermissionPolicy(
    (question) =>
      canGrantWindowPermission(question) && options.isRunningHarness(question.address ?? ''),
  );
}

/** The harness page writes to the clipboard, shows notifications and records speech; no more. */
export function canGrantWindowPermission(question: PermissionRequest): boolean {
  if (!isHarnessMainFrame(question.address, question.mainFrame)) return false;
  switch (question.permission) {
    case 'clipboard-write':
    case 'notifications':
      return true;
    case 'media':
      return isAudioOnly(question.mediaTypes);
    case 'other':
      return false;
  }
}

function isHarnessMainFrame(address: string | undefined, mainFrame: boolean): boolean {
  return mainFrame && address !== undefined && isHarnessUrl(address);
}

function isAudioOnly(types: PermissionRequest['mediaTypes']): boolean {
  return types !== undefined && types.length > 0 && types.every((type) => type === 'audio');
}

/** The origin of an http address; nothing for any other scheme and for text that is no address. */
export function originOf(address: string | undefined): string | undefined {
  const parsed = address === undefined ? null : URL.parse(address);
  return parsed?.protocol === 'http:' ? parsed.origin : undefined;
}
