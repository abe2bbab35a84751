import type { Bounds, Guest, GuestOptions, Overlay, OverlayOptions } from '../platform.ts';
import type { PageMessage } from './bridge-channel.ts';
import type { BrowserWindow } from './browser-window.ts';
import type { PageDocument } from './documents.ts';
import { createGuest, type GuestDependencies } from './guest.ts';
import type { ViewPosition } from './outer-channel.ts';
import { createPage, type PageContext } from './page.ts';
import { applyThemeAndLanguage, type ThemeAndLanguage } from './theme-and-language.ts';
import type { View } from './view.ts';
import type { WindowInput } from './window-input.ts';

/** Apart from the window's page, whose zoom would else be theirs too. */
const OVERLAYS = 'overlays';

/** What a window holds beside its own page. */
export interface WindowViews {
  openOverlay(options: OverlayOptions): Overlay;
  readonly overlays: ReadonlySet<View>;
  openGuest(options: GuestOptions): Promise<Guest>;
  end(): void;
}

export interface WindowViewsOptions extends PageContext, ThemeAndLanguage {
  readonly opening: Promise<BrowserWindow>;
  readonly input: WindowInput;
  /** What the page in a view tells of the person in front of it. */
  readonly hear: (view: object, message: PageMessage, document?: PageDocument) => void;
  /** The window's own. */
  readonly page: GuestDependencies['page'];
  readonly pageHasKeyboard: GuestDependencies['pageHasKeyboard'];
}

export function createWindowViews(options: WindowViewsOptions): WindowViews {
  const { opening, input, hear } = options;
  const ends = new Set<() => void>();
  const overlays = new Set<View>();
  const forget = (view: View) =>
    void view.session.ended.then(() => hear(view, { type: 'focus', focused: false }));

  return {
    overlays,
    openOverlay({ bridge, bounds: first }) {
      let bounds: Bounds = first;
      let shown = true;
      const place = (): ViewPosition => (shown ? { layer: 'over', bounds } : { layer: 'behind' });
      const view = opening.then(async ({ openView }) => {
        const opened = await openView({ partition: OVERLAYS, place: place() });
        forget(opened);
        overlays.add(opened);
        void opened.session.ended.then(() => overlays.delete(opened));
        return applyThemeAndLanguage(opened, options, 'clear');
      });
      const change = (work: (view: View) => void) => void view.then(work, () => {});
      const { page, end } = createPage({
        ...options,
        view,
        bridge,
        movesWindow: false,
        shortcuts: undefined,
        onMessage: (message, document) => change((opened) => hear(opened, message, document)),
      });
      ends.add(end);
      return Object.freeze({
        page,
        setBounds(wanted: Bounds) {
          bounds = wanted;
          change((opened) => opened.tell('place', place()));
        },
        show() {
          shown = true;
          change((opened) => opened.tell('place', place()));
        },
        hide() {
          shown = false;
          change((opened) => opened.tell('place', place()));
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
      const view = await openView({ partition, place: { layer: 'behind' }, isUntrusted: true });
      forget(view);
      return createGuest({
        view: applyThemeAndLanguage(view, options),
        filter,
        connection: options.connection,
        input,
        privateWorld: options.scripts.privateWorld,
        language: options.language,
        page: options.page,
        pageHasKeyboard: options.pageHasKeyboard,
        onMessage: (message, document) => hear(view, message, document),
        onProcessLost: options.onProcessLost,
        log: options.log,
      });
    },

    end() {
      for (const end of ends) end();
    },
  };
}
