import type { Bounds, Guest, GuestOptions, Overlay, OverlayOptions } from '../platform.ts';
import type { PageMessage } from './bridge-channel.ts';
import type { BrowserWindow } from './browser-window.ts';
import type { ConnectedPage } from './documents.ts';
import { createGuest, type GuestDependencies } from './guest.ts';
import type { WindowKeyboard } from './keyboard/window-keyboard.ts';
import type { ViewPosition } from './outer-channel.ts';
import { createPage, type PageContext } from './page.ts';
import { applyThemeAndLanguage, type ThemeAndLanguage } from './theme-and-language.ts';
import type { View } from './view.ts';

/**
 * Partition of all overlays. It differs from that of the window's page, so that they do not share
 * its zoom.
 */
const OVERLAY_PARTITION = 'overlays';

/** The overlays and guests of a window. */
export interface WindowViews {
  openOverlay(options: OverlayOptions): Overlay;
  readonly overlays: ReadonlySet<View>;
  openGuest(options: GuestOptions): Promise<Guest>;
  end(): void;
}

export interface WindowViewsOptions extends PageContext, ThemeAndLanguage {
  readonly opening: Promise<BrowserWindow>;
  readonly keyboard: WindowKeyboard;
  /** Called when the page in a view reports something about the user. */
  readonly onPageMessage: (view: object, message: PageMessage, document: ConnectedPage) => void;
  /** The window's own page. */
  readonly page: GuestDependencies['page'];
}

export function createWindowViews(options: WindowViewsOptions): WindowViews {
  const { opening, keyboard, onPageMessage } = options;
  const ends = new Set<() => void>();
  const overlays = new Set<View>();

  return {
    overlays,
    openOverlay({ bridge, bounds: first }) {
      let bounds: Bounds = first;
      let shown = true;
      const position = (): ViewPosition =>
        shown ? { layer: 'over', bounds } : { layer: 'behind' };
      const view = opening.then(async ({ openView }) => {
        const opened = await openView({ partition: OVERLAY_PARTITION, position: position() });
        overlays.add(opened);
        void opened.session.ended.then(() => overlays.delete(opened));
        return applyThemeAndLanguage(opened, options, 'clear');
      });
      const change = (work: (view: View) => void) => void view.then(work, () => {});
      const { page, end } = createPage({
        ...options,
        view,
        bridge,
        pageOrigin: undefined,
        movesWindow: false,
        shortcuts: undefined,
        onMessage: (message, document) =>
          change((opened) => onPageMessage(opened, message, document)),
      });
      ends.add(end);
      return Object.freeze({
        page,
        setBounds(newBounds: Bounds) {
          bounds = newBounds;
          change((opened) => opened.tell('place', position()));
        },
        show() {
          shown = true;
          change((opened) => opened.tell('place', position()));
        },
        hide() {
          shown = false;
          change((opened) => opened.tell('place', position()));
        },
        close() {
          ends.delete(end);
          end();
          change((opened) => opened.close());
        },
      });
    },

    async openGuest({ partition, filter }) {
      const { openView } = await opening;
      const view = await openView({ partition, position: { layer: 'behind' }, isUntrusted: true });
      return createGuest({
        view: applyThemeAndLanguage(view, options),
        filter,
        connection: options.connection,
        keyboard,
        privateWorld: options.scripts.privateWorld,
        language: options.language,
        page: options.page,
        onMessage: (message, document) => onPageMessage(view, message, document),
        onProcessLost: options.onProcessLost,
        log: options.log,
      });
    },

    end() {
      for (const end of ends) end();
    },
  };
}
