import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import { type UpdateStatus, updateRequests, updateStatusChanged } from '../../updates/channels.ts';
import { UPDATE_CARD_COPY, updateCardView } from './card-view.ts';
import type { OpenDialog, UpdateDialogRoute } from './dialog-route.ts';
import { UPDATE_DIALOG_COPY, updateDialogView } from './dialog-view.ts';

/** The page global `ravkUpdates`. Its page may also show the updates itself, in place of the app. */
export function createUpdatesBridge(
  channel: PageChannel,
  display: {
    readonly route: UpdateDialogRoute;
    /** How many hold the display: the app's own card stays away while anybody does. */
    setDisplayClaims(count: number): void;
  },
) {
  let claims = 0;
  return Object.freeze({
    ...createRequestMethods(channel, updateRequests),
    async openDownloadPage(): Promise<boolean> {
      const answer: unknown = await channel.request(updateRequests.openDownloadPage);
      return answer === true;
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
      // Each listener has a copy: the app's own card and dialog draw from the same push.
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
