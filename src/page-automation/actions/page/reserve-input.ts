/**
 * Until `end` is called, the key, or text when there is none, reaches this element alone; elsewhere in the
 * document it is stopped. So is every other key: it is that of a person who types elsewhere in the window
 * just while this page has the keyboard. `end` answers whether the input has come.
 */
export function reserveInput(
  this: HTMLElement & { readonly editContext?: EventTarget | null },
  key: string | undefined,
) {
  const LONGEST_MS = 20_000;
  const { defaultView } = this.ownerDocument;
  // Nobody sees from here what happens in a frame.
  const isFrame = this.matches('iframe, frame');
  let arrived = isFrame;

  /** What happens in a closed component seems to happen to the component. */
  const places: Element[] = [this];
  for (let root = this.getRootNode(); 'host' in root; ) {
    const { host } = root as ShadowRoot;
    if (host.shadowRoot !== root) places.push(host);
    root = host.getRootNode();
  }
  const isHere = (target: Partial<HTMLElement> | undefined) =>
    places.some((place) => place === target) ||
    (target?.isContentEditable === true && target.contains?.(this) === true);

  const isMeant = (event: Event) => ('key' in event ? event.key : undefined) === key;

  function watch(event: Event): void {
    if (!event.isTrusted) return;
    if (isMeant(event) && isHere(event.composedPath()[0])) {
      arrived = true;
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  /** An editor that draws its own text is told of it in another way. */
  const { editContext } = this;
  const hear = (event: Event) => {
    arrived ||= event.isTrusted;
  };
  editContext?.addEventListener('textupdate', hear);
  const types = key === undefined ? ['keydown', 'beforeinput'] : ['keydown'];
  for (const type of types) defaultView?.addEventListener(type, watch, true);

  function end(): boolean {
    clearTimeout(deadline);
    editContext?.removeEventListener('textupdate', hear);
    for (const type of types) defaultView?.removeEventListener(type, watch, true);
    return arrived;
  }
  // Who has begun it may be cut off from the page, and its person would type in vain.
  const deadline = setTimeout(end, LONGEST_MS);

  return {
    /** In the page as a whole. */
    hasFocus: () => {
      // Where the keyboard is lent to the page, the frame that had the focus gets it later, if at all.
      if (isFrame) return false;
      if (defaultView?.frameElement) this.focus({ focusVisible: false });
      const { activeElement } = this.getRootNode() as Document | ShadowRoot;
      return this.ownerDocument.hasFocus() && isHere(activeElement as HTMLElement);
    },
    end,
  };
}
