import type { Language } from '../../common/language.ts';
import type { PageChannel } from '../../common/page-channel.ts';
import {
  openUpdateDialog,
  type UpdateStatus,
  updateRequests,
  updateStatusChanged,
} from '../../updates/page-api.ts';
import { appendOverPage } from '../theme.ts';
import { createUpdateCard } from './card.ts';
import { createUpdateDialog } from './dialog.ts';
import { createUpdateDialogRoute, type UpdateDialogRoute } from './dialog-route.ts';

/** Shows updates in the app's own card and dialog, unless the page shows them itself. */
export interface UpdateDisplay {
  readonly route: UpdateDialogRoute;
  setDisplayClaims(count: number): void;
  setLocale(locale: Language): void;
  /**
   * Adds the card and the dialog to the page. Call when the document is ready. Shows what has
   * arrived before.
   */
  mount(): void;
}

/** Call before the page's own scripts run. */
export function createUpdateDisplay(channel: PageChannel, productName: string): UpdateDisplay {
  let locale: Language = 'zh';
  let receivedStatusEvent = false;
  const { status, check, install, dismiss, openDownloadPage } = updateRequests;

  const updateDialog = createUpdateDialog({
    locale: () => locale,
    iconUrl: pageIconUrl,
    actions: {
      check: () => channel.request(check),
      install: () => channel.request(install),
      openDownloadPage: () => channel.request(openDownloadPage),
    },
  });
  const route = createUpdateDialogRoute(updateDialog.open);
  const updateCard = createUpdateCard({
    productName,
    locale: () => locale,
    actions: {
      install: () => channel.request(install),
      retry: () => route.open({ check: true }),
      dismiss: (version) => channel.request(dismiss, version),
    },
  });

  function applyStatus(current: UpdateStatus): void {
    updateCard.setStatus(current);
    updateDialog.setStatus(current);
  }

  async function readStatus(): Promise<void> {
    try {
      const current = await channel.request(status);
      if (!receivedStatusEvent) applyStatus(current);
      // The user still waits for this check. Its dialog was in the previous page.
      if (current.phase === 'checking' && current.manual) route.open({ check: false });
    } catch (error) {
      console.warn('[updater] unable to read update status', error);
    }
  }

  channel.subscribe(updateStatusChanged, (changed) => {
    receivedStatusEvent = true;
    applyStatus(changed);
  });
  // The app has already started the check.
  channel.subscribe(openUpdateDialog, () => route.open({ check: false }));
  void readStatus();

  return Object.freeze<UpdateDisplay>({
    route,
    setDisplayClaims: updateCard.setDisplayClaims,
    setLocale(changed) {
      if (changed === locale) return;
      locale = changed;
      updateCard.render();
      updateDialog.render();
    },
    mount() {
      // A page with its own card gets neither the card nor the dialog.
      if (document.getElementById(updateCard.host.id)) return;
      appendOverPage([updateCard.host, updateDialog.host]);
      updateDialog.render();
    },
  });
}

/**
 * Returns the address of the app's icon. The app's own pages contain it, and the harness serves
 * one.
 */
function pageIconUrl(): string | undefined {
  const icon = document.getElementById('icon');
  if (icon instanceof HTMLImageElement && icon.src) return icon.src;
  return location.protocol === 'file:' ? undefined : `${location.origin}/ravk-desktop-logo.png`;
}
