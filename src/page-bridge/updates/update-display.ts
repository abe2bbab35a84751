import type { Language } from '../../common/language.ts';
import type { PageChannel } from '../../common/page-channel.ts';
import {
  openUpdateDialog,
  type UpdateStatus,
  updateRequests,
  updateStatusChanged,
} from '../../updates/channels.ts';
import { appendOverPage } from '../theme.ts';
import { createUpdateCard } from './card.ts';
import { createUpdateDialog } from './dialog.ts';
import { createUpdateDialogRoute, type UpdateDialogRoute } from './dialog-route.ts';

/** How a page shows the updates: by the app's own card and dialog, unless it does so itself. */
export interface UpdateDisplay {
  readonly route: UpdateDialogRoute;
  setDisplayClaims(count: number): void;
  setLocale(locale: Language): void;
  /** Puts card and dialog into the page, once that is there. What has come before is shown then. */
  mount(): void;
}

/** Comes before the page's own scripts. */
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
      // The dialog that they wait in front of has gone with the page before this one.
      if (current.phase === 'checking' && current.manual) route.open({ check: false });
    } catch (error) {
      console.warn('[updater] unable to read update status', error);
    }
  }

  channel.subscribe(updateStatusChanged, (changed) => {
    receivedStatusEvent = true;
    applyStatus(changed);
  });
  // The main process has begun the check already.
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
      // A page that brings its own card gets neither of ours.
      if (document.getElementById(updateCard.host.id)) return;
      appendOverPage([updateCard.host, updateDialog.host]);
      updateDialog.render();
    },
  });
}

/** The app's own pages show one; the harness serves another. */
function pageIconUrl(): string | undefined {
  const icon = document.getElementById('icon');
  if (icon instanceof HTMLImageElement && icon.src) return icon.src;
  return location.protocol === 'file:' ? undefined : `${location.origin}/ravk-desktop-logo.png`;
}
