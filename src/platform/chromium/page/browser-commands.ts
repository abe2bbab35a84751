import { shortcutKeyOf } from '../../menu/keys.ts';

const MAC = navigator.platform.startsWith('Mac');

/** Keys that edit text together with the command key. All others are shortcuts of the browser. */
const EDITING =
  'a c v x y z insert delete backspace enter home end arrowleft arrowright arrowup arrowdown';
const EDITING_WITH_SHIFT = 'v z backspace enter home end arrowleft arrowright arrowup arrowdown';
const FORMATTING = 'b i u';
const COMMANDS_WITH_ALT = 'arrowleft arrowright home d e f';

/**
 * Scroll distance in pixels that counts as one notch of a mouse wheel. Touchpads report smaller
 * steps.
 */
const WHEEL_NOTCH = 50;

/** Blocks the browser's own shortcuts and its context menu, and reports the blocked events. */
export function blockBrowserCommands(
  onBlocked: (event: KeyboardEvent | PointerEvent) => void,
): void {
  blockUnlessHandled('keydown', isBrowserShortcut, onBlocked);
  blockUnlessHandled('contextmenu', () => true, onBlocked);
}

/**
 * Replaces the browser's zoom by Ctrl and the mouse wheel, which would zoom the whole window with
 * its title bar. A listener that can cancel the wheel may delay scrolling. So a page of the app
 * only has one while the key is down, or while another page has the focus and would receive the
 * key.
 */
export function interceptWheelZoom(
  zoom: (larger: boolean) => void,
  { isAppPage }: { readonly isAppPage: boolean },
): void {
  let scrolled = 0;
  const onWheel = (event: WheelEvent) => {
    // A page could zoom the app by an event that it has created.
    if (!event.ctrlKey || !event.isTrusted) return;
    event.preventDefault();
    scrolled += event.deltaY;
    if (Math.abs(scrolled) < WHEEL_NOTCH) return;
    zoom(scrolled < 0);
    scrolled = 0;
  };
  const listen = () => addEventListener('wheel', onWheel, { passive: false });
  const stopListening = () => {
    removeEventListener('wheel', onWheel);
    scrolled = 0;
  };
  listen();
  // Focus emulation makes a web page report the focus while the agent works in it.
  if (!isAppPage) return;
  if (document.hasFocus()) stopListening();
  addEventListener('focus', stopListening);
  addEventListener('blur', listen);
  addEventListener('keydown', ({ key }) => key === 'Control' && listen(), { capture: true });
  addEventListener('keyup', ({ key }) => key === 'Control' && stopListening(), { capture: true });
}

/**
 * Cancels an event after all listeners of the page have run, so that the page can use it first.
 * That is at the window, or earlier if a listener stops the event from bubbling.
 */
function blockUnlessHandled<Name extends 'keydown' | 'contextmenu'>(
  name: Name,
  isBlocked: (event: WindowEventMap[Name]) => boolean,
  onBlocked: (event: WindowEventMap[Name]) => void,
): void {
  const begin = (event: WindowEventMap[Name]) => {
    if (!event.isTrusted || !isBlocked(event)) return;
    const afterEvent = new AbortController();
    const cancelAtEnd = (passing: Event) => {
      if (passing.currentTarget !== window && !passing.cancelBubble) return;
      // Ignores events that the page has handled.
      if (!event.defaultPrevented) onBlocked(event);
      event.preventDefault();
    };
    for (const target of event.composedPath()) {
      target.addEventListener(name, cancelAtEnd, { signal: afterEvent.signal });
    }
    setTimeout(() => afterEvent.abort());
  };
  addEventListener(name, begin, { capture: true });
}

export function isBrowserShortcut(event: KeyboardEvent): boolean {
  // AltGr types characters, and looks like Ctrl+Alt on Windows.
  if (event.isComposing || event.getModifierState('AltGraph')) return false;
  const key = shortcutKeyOf(event).toLowerCase();
  const isOneOf = (keys: string) => keys.split(' ').includes(key);
  // Includes the Command key on other systems, where it does nothing, because the app can be shown
  // as on a Mac.
  if (event.metaKey || (event.ctrlKey && !MAC)) {
    const { target } = event;
    if (target instanceof HTMLElement && target.isContentEditable && isOneOf(FORMATTING))
      return false;
    return !isOneOf(event.shiftKey ? EDITING_WITH_SHIFT : EDITING);
  }
  if (event.altKey) return !MAC && isOneOf(COMMANDS_WITH_ALT);
  // Opens the context menu on keyboards that have no key for it.
  if (key === 'f10' && event.shiftKey) return false;
  return /^(f\d+|browser.*)$/.test(key) || (key === 'escape' && event.shiftKey);
}
