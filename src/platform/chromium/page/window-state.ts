import type { Bounds, Size } from '../../platform.ts';
import type { OuterOperations, OuterWindowState, Placement } from '../outer-channel.ts';
import { sendOuterEvent } from './outer-event.ts';

/** Missing in the library of types. */
declare const getScreenDetails: () => Promise<
  EventTarget & {
    readonly screens: readonly (Screen & {
      readonly availLeft: number;
      readonly availTop: number;
    })[];
  }
>;

const STATES: readonly OuterWindowState[] = ['normal', 'minimized', 'maximized', 'fullscreen'];
/** How long a change may pause before it counts as over. */
const CHANGE_PAUSE = 120;
const DRAG_PAUSE = 300;
/** A window that nobody can see may never get what it waits for. */
const APPEARANCE_LIMIT = 400;

let placement: Placement | undefined;
let appeared = false;

export const windowOperations: Pick<OuterOperations, 'prepare' | 'appear' | 'tellWindow'> = {
  prepare(wanted) {
    placement = wanted;
    document.body.style.width = `${wanted.width}px`;
    document.body.style.height = `${wanted.height}px`;
  },
  async appear() {
    if (!placement) return;
    const { width, height, position } = placement;
    appeared = true;
    document.body.style.width = '';
    document.body.style.height = '';
    if (outerWidth !== width) await resized();
    await nextFrame();
    await nextFrame();
    if (position) moveTo(position.x, position.y);
    else moveTo((screen.availWidth - width) / 2, (screen.availHeight - height) / 2);
  },
  /** State and size change one after the other; half a change would be taken for another one. */
  tellWindow: afterPause(CHANGE_PAUSE, () => {
    const state = STATES.find((name) => matchMedia(`(display-state: ${name})`).matches) ?? 'normal';
    // A minimised window says that it has no size.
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

/** Whether a person can see the window. */
export function isInView(): boolean {
  return appeared && document.visibilityState === 'visible';
}

function pageSize(): Size {
  const page = document.querySelector('[data-layer=page]');
  return { width: page?.clientWidth ?? innerWidth, height: page?.clientHeight ?? innerHeight };
}

/** The system lets a person make the window as small as they like. */
const keepMinimum = afterPause(DRAG_PAUSE, () => {
  if (!placement || !appeared || outerWidth === 0) return;
  const width = Math.max(outerWidth, placement.minimumWidth);
  const height = Math.max(outerHeight, placement.minimumHeight);
  if (width > outerWidth || height > outerHeight) resizeTo(width, height);
});

addEventListener('move', windowOperations.tellWindow);
addEventListener('resize', windowOperations.tellWindow);
addEventListener('resize', keepMinimum);
for (const name of STATES) {
  matchMedia(`(display-state: ${name})`).addEventListener('change', windowOperations.tellWindow);
}

// When the view in it takes the keyboard, the outer page itself has lost it.
addEventListener('focus', () => sendOuterEvent({ type: 'focus', focused: true }));
addEventListener('blur', () => sendOuterEvent({ type: 'focus', focused: false }));

const darkSystem = matchMedia('(prefers-color-scheme: dark)');
const tellTheme = () => sendOuterEvent({ type: 'system-theme', dark: darkSystem.matches });
darkSystem.addEventListener('change', tellTheme);
tellTheme();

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
    setTimeout(resolve, APPEARANCE_LIMIT);
  });
}

function nextFrame(): Promise<unknown> {
  return new Promise((resolve) => {
    requestAnimationFrame(resolve);
    setTimeout(resolve, APPEARANCE_LIMIT);
  });
}

function afterPause(milliseconds: number, work: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(timer);
    timer = setTimeout(work, milliseconds);
  };
}
