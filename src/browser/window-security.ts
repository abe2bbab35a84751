import { isHarnessUrl, isWebAddress } from '../common/page-address.ts';
import type { Page, PermissionRequest } from '../platform/index.ts';

export interface WindowSecurityOptions {
  /** Returns true if the address belongs to the running harness. */
  isRunningHarness(address: string): boolean;
  openExternal(address: string): void;
  /** Opens one of the harness's own addresses in a new window. */
  openWindow(address: string): void;
}

/**
 * Keeps the main window on the running harness. All other addresses open in the system browser,
 * also those of other local servers, which would otherwise get the permissions of the harness's
 * page.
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

/** The harness's page may write to the clipboard, show notifications and record audio. */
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

/** Returns the origin of an http address, or undefined for anything else. */
export function originOf(address: string | undefined): string | undefined {
  const parsed = address === undefined ? null : URL.parse(address);
  return parsed?.protocol === 'http:' ? parsed.origin : undefined;
}
