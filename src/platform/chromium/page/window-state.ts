import type { Bounds, Size } from '../../platform.ts';
import type { OuterOperations, OuterWindowState, Placement } from '../outer-channel.ts';
import { sendOuterEvent } from './outer-event.ts';

/** TypeScript has no type for it yet. */
declare const getScreenDetails: () => Promise<
  EventTarget & {
    readonly screens: readonly (Screen & {
      readonly availLeft: number;
      readonly availTop: number;
    })[];
  }
>;

const STATES: readonly OuterWindowState[] = ['normal', 'minimized', 'maximized', 'fullscreen'];
/** Delay after the last event of a change, such as a resize. */
const CHANGE_DEBOUNCE_MS = 120;
const DRAG_DEBOUNCE_MS = 300;
/** Timeout for events that an invisible window may never receive. */
const EVENT_TIMEOUT_MS = 400;

let placement: Placement | undefined;
let appeared = false;

export const windowOperations: Pick<
  OuterOperations,
  'prepare' | 'fillWindow' | 'appear' | 'tellWindow'
> = {
  prepare(newPlacement) {
    placement = newPlacement;
    document.body.style.width = `${newPlacement.width}px`;
    document.body.style.height = `${newPlacement.height}px`;
  },
  async fillWindow() {
    document.body.style.width = '';
    document.body.style.height = '';
    if (placement && outerWidth !== placement.width) await resized();
    await nextFrame();
    await nextFrame();
  },
  appear() {
    if (!placement) return;
    const { width, height, position } = placement;
    appeared = true;
    if (position) moveTo(position.x, position.y);
    else moveTo((screen.availWidth - width) / 2, (screen.availHeight - height) / 2);
  },
  /** Debounced, because state and size change one after the other. */
  tellWindow: debounce(CHANGE_DEBOUNCE_MS, () => {
    const state = STATES.find((name) => matchMedia(`(display-state: ${name})`).matches) ?? 'normal';
    // A minimized window reports no size.
    const hasBounds = appeared && outerWidth > 0;
    sendOuterEvent({
      type: 'window',
      state,
      bounds: hasBounds
        ? { x: screenX, y: screenY, width: outerWidth, height: outerHeight }
        : undefined,
      contentSize: pageSize(),
    });
  }),
};

/** Returns true if the user can see the window. */
export function isInView(): boolean {
  return appeared && document.visibilityState === 'visible';
}

function pageSize(): Size {
  const page = document.querySelector('[data-layer=page]');
  return { width: page?.clientWidth ?? innerWidth, height: page?.clientHeight ?? innerHeight };
}

/** Enlarges the window to its minimum size, because the system lets the user make it smaller. */
const keepMinimum = debounce(DRAG_DEBOUNCE_MS, () => {
  if (!placement || !appeared || outerWidth === 0) return;
  // A small screen with large text is below the minimum. Resizing would end full screen there.
  const width = Math.max(outerWidth, Math.min(placement.minimumWidth, screen.availWidth));
  const height = Math.max(outerHeight, Math.min(placement.minimumHeight, screen.availHeight));
  if (width > outerWidth || height > outerHeight) resizeTo(width, height);
});

addEventListener('move', windowOperations.tellWindow);
addEventListener('resize', windowOperations.tellWindow);
addEventListener('resize', keepMinimum);
for (const name of STATES) {
  matchMedia(`(display-state: ${name})`).addEventListener('change', windowOperations.tellWindow);
}

// The outer page itself loses the focus when one of its views receives it.
addEventListener('focus', () => sendOuterEvent({ type: 'focus', focused: true }));
addEventListener('blur', () => sendOuterEvent({ type: 'focus', focused: false }));

const darkSystem = matchMedia('(prefers-color-scheme: dark)');
const reportTheme = () => sendOuterEvent({ type: 'system-theme', dark: darkSystem.matches });
darkSystem.addEventListener('change', reportTheme);
reportTheme();

export async function followWorkAreas(): Promise<readonly Bounds[]> {
  const details = await getScreenDetails();
  const areas = () =>
    details.screens.map(({ availLeft, availTop, availWidth, availHeight }) => ({
      x: availLeft,
      y: availTop,
      width: availWidth,
      height: availHeight,
    }));
  details.addEventListener('screenschange', () =>
    sendOuterEvent({ type: 'work-areas', areas: areas() }),
  );
  return areas();
}

function resized(): Promise<unknown> {
  return new Promise((resolve) => {
    addEventListener('resize', resolve, { once: true });
    setTimeout(resolve, EVENT_TIMEOUT_MS);
  });
}

function nextFrame(): Promise<unknown> {
  return new Promise((resolve) => {
    requestAnimationFrame(resolve);
    setTimeout(resolve, EVENT_TIMEOUT_MS);
  });
}

function debounce(milliseconds: number, work: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(timer);
    timer = setTimeout(work, milliseconds);
  };
}
