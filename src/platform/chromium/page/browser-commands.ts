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
export function blockBrowserCommands(refused: (event: KeyboardEvent | PointerEvent) => void): void {
  haveTheLastWord('keydown', isBrowserShortcut, refused);
  haveTheLastWord('contextmenu', () => true, refused);
}

/**
 * With the wheel and the control key the browser would zoom the whole window, title bar and all, and
 * nobody could undo that. A page that is asked before it scrolls may scroll late. So one of the app's is
 * asked only while the key is down, or when another page has the keyboard and would hear of the key.
 */
export function interceptWheelZoom(
  zoom: (larger: boolean) => void,
  { isAppPage }: { readonly isAppPage: boolean },
): void {
  let turned = 0;
  const turn = (event: WheelEvent) => {
    if (!event.ctrlKey) return;
    event.preventDefault();
    turned += event.deltaY;
    if (Math.abs(turned) < WHEEL_NOTCH) return;
    zoom(turned < 0);
    turned = 0;
  };
  const listen = () => addEventListener('wheel', turn, { passive: false });
  const rest = () => {
    removeEventListener('wheel', turn);
    turned = 0;
  };
  listen();
  // A stranger's page is made to believe that it has the keyboard while the agent works in it.
  if (!isAppPage) return;
  if (document.hasFocus()) rest();
  addEventListener('focus', rest);
  addEventListener('blur', listen);
  addEventListener('keydown', ({ key }) => key === 'Control' && listen(), { capture: true });
  addEventListener('keyup', ({ key }) => key === 'Control' && rest(), { capture: true });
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

export function isBrowserShortcut(event: KeyboardEvent): boolean {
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
