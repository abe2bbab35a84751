interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * Until `end` is called, the mouse can press this element alone: a page may move what is on it at any
 * moment, also between the last look and the press. `end` answers whether the element was clicked.
 */
export function aimClick(this: Element, controls: string) {
  const MOST_LINES = 20;
  const LONGEST_MS = 20_000;
  const BETWEEN_CLICKS_MS = 2000;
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
  // Nobody hears from here of a press in a frame, or on one of the browser's own buttons for a video.
  const isUnseen = this.matches('iframe, frame') || component?.matches('video, audio') === true;
  let isPressed = false;
  let presses = 0;
  let isClicked = false;

  /** Those that the element is in, from the inside out. The mouse goes by the page around them all. */
  const frames: Element[] = [];
  for (let frame = defaultView?.frameElement; frame; ) {
    frames.push(frame);
    frame = frame.ownerDocument.defaultView?.frameElement;
  }
  const windows = [this, ...frames].map(({ ownerDocument }) => ownerDocument.defaultView);
  const startInPage = (): Point =>
    frames.reduce(
      (start, frame) => {
        const { x, y } = frame.getBoundingClientRect();
        return { x: start.x + x + frame.clientLeft, y: start.y + y + frame.clientTop };
      },
      { x: 0, y: 0 },
    );

  /** As the page shows it: what a component is given lies in the component's own elements. */
  const around = (element: Element) =>
    element.assignedSlot ??
    element.parentElement ??
    (element.getRootNode() as Partial<ShadowRoot>).host;

  const reaches = ({ x, y }: Point): boolean => {
    if (this.closest('button, input, select, textarea')?.matches(':disabled')) return false;
    const hit = root.elementFromPoint(x, y);
    for (let part: Element | null | undefined = hit; part; part = around(part))
      if (part === this) return true;
    if (!hit) return false;
    // What lies in the same button only adorns it.
    const control = hit.closest(controls);
    if (!control) return isFace(hit);
    const { control: labelled }: Partial<HTMLLabelElement> = control;
    return labelled === this || control === this.closest(controls);
  };

  /** A field's hint or its chosen value may lie over it, in a box that holds nothing else to press. */
  const isFace = (hit: Element): boolean => {
    if (!this.matches(FIELDS) || hit.matches('iframe, frame')) return false;
    let box: Element | null = hit;
    while (box && !box.contains(this)) box = box.parentElement;
    return box?.querySelectorAll(`${FIELDS}, ${controls}, iframe`).length === 1;
  };

  const pointsOn = (element: Element): readonly Point[] =>
    [...element.getClientRects()]
      .slice(0, MOST_LINES)
      .flatMap(({ x, y, width, height }) =>
        [0.5, 0.1, 0.9].flatMap((across) =>
          [0.5, 0.1, 0.9].map((down) => ({ x: x + width * across, y: y + height * down })),
        ),
      );
  const findAnywhere = (): Point | undefined => {
    const point = [this, ...(labels ?? [])].flatMap(pointsOn).find(reaches);
    const start = startInPage();
    return point && { x: point.x + start.x, y: point.y + start.y };
  };

  function watch(event: Event): void {
    if (!event.isTrusted) return;
    if (event.type === 'pointerdown') {
      const { clientX: x, clientY: y, pointerId } = event as PointerEvent;
      isPressed = (event as PointerEvent).view === defaultView && reaches({ x, y });
      if (isPressed) presses += 1;
      // The button comes up there too, wherever the page has moved it meanwhile.
      if (isPressed && !isClosed) (event.composedPath()[0] as Element).setPointerCapture(pointerId);
    }
    if (isPressed && event.type === 'pointerup') {
      isClicked = true;
      endWithin(BETWEEN_CLICKS_MS);
    }
    if (isPressed) return;
    if (event.type !== 'pointerdown') event.preventDefault();
    event.stopImmediatePropagation();
  }
  for (const type of MOUSE_EVENTS) {
    for (const each of windows) each?.addEventListener(type, watch, true);
  }
  /** The browser's own menu would lie over whatever the person does. The page may show one of its own. */
  const keepMenuAway = (event: Event) => event.preventDefault();
  defaultView?.addEventListener('contextmenu', keepMenuAway);

  function end(): boolean {
    clearTimeout(deadline);
    for (const type of MOUSE_EVENTS) {
      for (const each of windows) each?.removeEventListener(type, watch, true);
    }
    defaultView?.removeEventListener('contextmenu', keepMenuAway);
    return isUnseen || isClicked;
  }
  /** Who has begun it may be cut off from the page, also by the click. Its person would press in vain. */
  function endWithin(milliseconds: number): void {
    clearTimeout(deadline);
    deadline = setTimeout(end, milliseconds);
  }
  let deadline = setTimeout(end, LONGEST_MS);

  return {
    /**
     * Where a click reaches the element: at the wanted point if it can, else elsewhere on it or on its
     * label. Nothing when something else would get the click.
     */
    find: (wanted: Point): Point | null => {
      const start = startInPage();
      if (reaches({ x: wanted.x - start.x, y: wanted.y - start.y })) return wanted;
      const point = findAnywhere();
      if (point) return point;
      // It may be under a header that stays where it is.
      this.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
      return findAnywhere() ?? null;
    },
    /** Whether so many presses have come. */
    arrived: (count: number) => isUnseen || presses >= count,
    end,
  };
}
