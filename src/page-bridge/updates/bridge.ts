import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import { type UpdateStatus, updateRequests, updateStatusChanged } from '../../updates/page-api.ts';
import { UPDATE_CARD_COPY, updateCardView } from './card-view.ts';
import type { OpenDialog, UpdateDialogRoute } from './dialog-route.ts';
import { UPDATE_DIALOG_COPY, updateDialogView } from './dialog-view.ts';

/** Creates the page global `ravkUpdates`. A page can also show the updates itself. */
export function createUpdatesBridge(
  channel: PageChannel,
  display: {
    readonly route: UpdateDialogRoute;
    /**
     * Sets how many parts of the page show the updates themselves. The app's card stays hidden
     * while there are any.
     */
    setDisplayClaims(count: number): void;
  },
) {
  let claims = 0;
  return Object.freeze({
    ...createRequestMethods(channel, updateRequests),
    async openDownloadPage(): Promise<boolean> {
      const result: unknown = await channel.request(updateRequests.openDownloadPage);
      return result === true;
    },
    dialogView(status: unknown, context?: unknown) {
      const { opening, requestFailed, installing } = Object(context);
      return updateDialogView(status, {
        opening: opening === true,
        requestFailed: requestFailed === true,
        installing: installing === true,
      });
    },
    dialogCopy: UPDATE_DIALOG_COPY,
    cardView: (status: unknown, installing?: unknown) =>
      updateCardView(status, installing === true),
    cardCopy: UPDATE_CARD_COPY,
    onChanged(listener: (status: UpdateStatus) => void) {
      if (typeof listener !== 'function') throw new TypeError('onChanged needs a listener');
      // Each listener gets a copy, because the app's own card and dialog use the same object.
      return channel.subscribe(updateStatusChanged, (status) => listener({ ...status }));
    },
    onOpenDialog: (listener: OpenDialog) => display.route.take(listener),
    claimDisplay() {
      let held = true;
      claims += 1;
      display.setDisplayClaims(claims);
      return () => {
        if (!held) return;
        held = false;
        claims -= 1;
        display.setDisplayClaims(claims);
      };
    },
  });
}
