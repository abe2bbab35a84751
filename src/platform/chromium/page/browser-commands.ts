const MAC = navigator.platform.startsWith('Mac');

/** What the command key does to a text; with any other key it is a command to the browser. */
const EDITING =
  'a c v x y z insert delete backspace enter home end arrowleft arrowright arrowup arrowdown';
const EDITING_WITH_SHIFT = 'v z backspace enter home end arrowleft arrowright arrowup arrowdown';
const FORMATTING = 'b i u';
const COMMANDS_WITH_ALT = 'arrowleft arrowright home d e f';

/** As far as one notch of a mouse wheel turns the page, in pixels; touchpads tell of every few. */
const WHEEL_NOTCH = 50;

/**
 * Keeps the browser's own shortcuts and its context menu out of our window, and tells of what a
 * person wanted with them.
 */
export function refuseBrowserCommands(
  refused: (event: KeyboardEvent | PointerEvent) => void,
): void {
  haveTheLastWord('keydown', isBrowserShortcut, refused);
  haveTheLastWord('contextmenu', () => true, refused);
}

/**
 * With the wheel and the control key the browser would zoom the whole window, title bar and all, and
 * show a bubble of its own. Only while the key is down: a page that is asked before every turn of the
 * wheel scrolls late.
 */
export function takeWheelZoom(zoom: (larger: boolean) => void): void {
  let holding: AbortController | undefined;
  let turned = 0;
  const turn = (event: WheelEvent) => {
    if (!event.ctrlKey) return;
    event.preventDefault();
    turned += event.deltaY;
    if (Math.abs(turned) < WHEEL_NOTCH) return;
    zoom(turned < 0);
    turned = 0;
  };
  const letGo = () => holding?.abort();
  const hold = ({ key }: KeyboardEvent) => {
    if (key !== 'Control' || holding?.signal.aborted === false) return;
    holding = new AbortController();
    turned = 0;
    addEventListener('wheel', turn, { passive: false, signal: holding.signal });
  };
  addEventListener('keydown', hold, { capture: true });
  addEventListener('keyup', ({ key }) => key === 'Control' && letGo(), { capture: true });
  addEventListener('blur', letGo);
}

/**
 * The page hears the event first and can use it for itself. So it is refused only where nobody
 * hears it any more: at the window, or where a listener of the page kept it from going on.
 */
function haveTheLastWord<Name extends 'keydown' | 'contextmenu'>(
  name: Name,
  refuses: (event: WindowEventMap[Name]) => boolean,
  refused: (event: WindowEventMap[Name]) => void,
): void {
  const begin = (event: WindowEventMap[Name]) => {
    if (!refuses(event)) return;
    const over = new AbortController();
    const refuseAtEnd = (passing: Event) => {
      if (passing.currentTarget !== window && !passing.cancelBubble) return;
      // What the page has used, or made up itself, is nobody else's matter.
      if (!event.defaultPrevented && event.isTrusted) refused(event);
      event.preventDefault();
    };
    for (const target of event.composedPath()) {
      target.addEventListener(name, refuseAtEnd, { signal: over.signal });
    }
    setTimeout(() => over.abort());
  };
  addEventListener(name, begin, { capture: true });
}

function isBrowserShortcut(event: KeyboardEvent): boolean {
  // AltGr types characters, and on Windows it looks like Control with Alt.
  if (event.isComposing || event.getModifierState('AltGraph')) return false;
  const key = event.key.toLowerCase();
  const among = (keys: string) => keys.split(' ').includes(key);
  // The other command key does nothing here; an app that passes for one of a Mac's has uses for it.
  if (event.metaKey || (event.ctrlKey && !MAC)) {
    const { target } = event;
    if (target instanceof HTMLElement && target.isContentEditable && among(FORMATTING))
      return false;
    return !among(event.shiftKey ? EDITING_WITH_SHIFT : EDITING);
  }
  if (event.altKey) return !MAC && among(COMMANDS_WITH_ALT);
  return /^(f\d+|browser.*)$/.test(key) || (key === 'escape' && event.shiftKey);
}
