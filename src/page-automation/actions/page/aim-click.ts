import type { contentBoxOf as ContentBoxOf } from './content-box-of.ts';

/** Provided by `pageFunction`. */
declare const contentBoxOf: typeof ContentBoxOf;

interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * Until `end` is called, mouse events reach only this element. A page can move its elements at any
 * moment, also between the last check and the click. `end` returns true if the element was clicked.
 */
export function aimClick(
  this: Element,
  { controls, isText }: { readonly controls: string; readonly isText: boolean },
) {
  const MAX_LINES = 20;
  const TIMEOUT_MS = 20_000;
  const NEXT_CLICK_TIMEOUT_MS = 2000;
  const FIELDS = 'input:not([type=hidden i]), textarea, select, [role=combobox]';
  const MOUSE_EVENTS = [
    'pointerdown',
    'mousedown',
    'pointerup',
    'mouseup',
    'click',
    'dblclick',
    'auxclick',
    'contextmenu',
  ];
  const { defaultView } = this.ownerDocument;
  const root = this.getRootNode() as Document | ShadowRoot;
  const { labels }: Partial<HTMLInputElement> = this;
  const component = 'host' in root ? root.host : undefined;
  const isClosed = component !== undefined && component.shadowRoot !== root;
  // Clicks inside a frame, or on the browser's own video controls, cause no events here.
  const isUnobservable =
    this.matches('iframe, frame') || component?.matches('video, audio') === true;
  let isPressed = false;
  let presses = 0;
  let isClicked = false;

  /** Frames around the element, starting with the innermost. */
  const frames: HTMLElement[] = [];
  for (let frame = defaultView?.frameElement; frame; ) {
    frames.push(frame as HTMLElement);
    frame = frame.ownerDocument.defaultView?.frameElement;
  }
  const windows = [this, ...frames].map(({ ownerDocument }) => ownerDocument.defaultView);

  /** Mouse coordinates are those of the top page. */
  const fromPage = (point: Point): Point =>
    frames.reduceRight((outer, frame) => {
      const { x, y, scale } = contentBoxOf(frame);
      return { x: (outer.x - x) / scale, y: (outer.y - y) / scale };
    }, point);
  /** Returns undefined if something around the frames covers or hides this point. */
  const toPage = (point: Point): Point | undefined => {
    let { x, y } = point;
    for (const frame of frames) {
      const box = contentBoxOf(frame);
      x = box.x + x * box.scale;
      y = box.y + y * box.scale;
      const tree = frame.getRootNode() as Document | ShadowRoot;
      if (tree.elementFromPoint(x, y) !== frame) return undefined;
    }
    return { x, y };
  };

  /**
   * Returns the parent as rendered: slotted elements are inside the shadow tree of their component.
   */
  const shownParentOf = (element: Element) =>
    element.assignedSlot ??
    element.parentElement ??
    (element.getRootNode() as Partial<ShadowRoot>).host;

  const reaches = ({ x, y }: Point): boolean => {
    if (this.closest('button, input, select, textarea')?.matches(':disabled')) return false;
    const topElement = root.elementFromPoint(x, y);
    // Elements inside can be other controls, such as the cross of a tab.
    if (isText) return topElement === this;
    for (let part: Element | null | undefined = topElement; part; part = shownParentOf(part))
      if (part === this) return true;
    if (!topElement) return false;
    // An element inside the same button belongs to it, such as an icon.
    const control = topElement.closest(controls);
    if (!control) return isFieldOverlay(topElement);
    const { control: labelled }: Partial<HTMLLabelElement> = control;
    return labelled === this || control === this.closest(controls);
  };

  /**
   * Returns true for a placeholder or selected value over a field, in a box without any other
   * control.
   */
  const isFieldOverlay = (topElement: Element): boolean => {
    if (!this.matches(FIELDS) || topElement.matches('iframe, frame')) return false;
    let box: Element | null = topElement;
    while (box && !box.contains(this)) box = box.parentElement;
    return box?.querySelectorAll(`${FIELDS}, ${controls}, iframe`).length === 1;
  };

  const pointsOn = (element: Element): readonly Point[] =>
    [...element.getClientRects()]
      .slice(0, MAX_LINES)
      .flatMap(({ x, y, width, height }) =>
        [0.5, 0.1, 0.9].flatMap((across) =>
          [0.5, 0.1, 0.9].map((down) => ({ x: x + width * across, y: y + height * down })),
        ),
      );
  const findReachablePoint = (): Point | undefined => {
    for (const point of [this, ...(labels ?? [])].flatMap(pointsOn)) {
      const inPage = reaches(point) ? toPage(point) : undefined;
      if (inPage) return inPage;
    }
    return undefined;
  };

  function watch(event: Event): void {
    if (!event.isTrusted) return;
    if (event.type === 'pointerdown') {
      const { clientX: x, clientY: y, pointerId } = event as PointerEvent;
      isPressed = (event as PointerEvent).view === defaultView && reaches({ x, y });
      if (isPressed) presses += 1;
      // Ensures that the release reaches the same element, even if the page has moved it.
      if (isPressed && !isClosed) (event.composedPath()[0] as Element).setPointerCapture(pointerId);
    }
    if (isPressed && event.type === 'pointerup') {
      isClicked = true;
      endWithin(NEXT_CLICK_TIMEOUT_MS);
    }
    if (isPressed) return;
    if (event.type !== 'pointerdown') event.preventDefault();
    event.stopImmediatePropagation();
  }
  for (const type of MOUSE_EVENTS) {
    for (const each of windows) each?.addEventListener(type, watch, true);
  }
  /**
   * The browser's context menu would cover what the user does. The page can still show its own
   * menu.
   */
  const preventMenu = (event: Event) => event.preventDefault();
  defaultView?.addEventListener('contextmenu', preventMenu);

  function end(): boolean {
    clearTimeout(deadline);
    for (const type of MOUSE_EVENTS) {
      for (const each of windows) each?.removeEventListener(type, watch, true);
    }
    defaultView?.removeEventListener('contextmenu', preventMenu);
    return isUnobservable || isClicked;
  }
  /**
   * Ends the reservation even if the app loses the connection. Otherwise, the user's clicks would
   * be ignored.
   */
  function endWithin(milliseconds: number): void {
    clearTimeout(deadline);
    deadline = setTimeout(end, milliseconds);
  }
  let deadline = setTimeout(end, TIMEOUT_MS);

  return {
    /**
     * Returns a point where a click hits the element: the requested one if possible, otherwise
     * another one on the element or its label. Returns null if there is none.
     */
    find: (requested: Point): Point | null => {
      const inFrame = fromPage(requested);
      if (reaches(inFrame) && toPage(inFrame)) return requested;
      const point = findReachablePoint();
      if (point) return point;
      // The element can be below a sticky header.
      this.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
      return findReachablePoint() ?? null;
    },
    /** Returns true if the element received at least this number of presses. */
    arrived: (count: number) => isUnobservable || presses >= count,
    end,
  };
}
