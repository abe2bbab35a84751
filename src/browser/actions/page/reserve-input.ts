/**
 * Until `end` is called, events of this type reach this element alone; elsewhere in the document they are
 * stopped. `end` answers whether one has come.
 */
export function reserveInput(this: Element, type: 'beforeinput' | 'keydown') {
  const { defaultView } = this.ownerDocument;
  // Nobody sees from here what happens in a frame.
  let arrived = this.matches('iframe, frame');

  /** What happens in a closed component seems to happen to the component. */
  const places: Element[] = [this];
  for (let root = this.getRootNode(); 'host' in root; ) {
    const { host, mode } = root as ShadowRoot;
    if (mode === 'closed') places.push(host);
    root = host.getRootNode();
  }
  const isHere = (target: Partial<HTMLElement> | undefined) =>
    places.some((place) => place === target) ||
    (target?.isContentEditable === true && target.contains?.(this) === true);

  function watch(event: Event): void {
    if (!event.isTrusted) return;
    if (isHere(event.composedPath()[0])) {
      arrived = true;
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  defaultView?.addEventListener(type, watch, true);

  return {
    end() {
      defaultView?.removeEventListener(type, watch, true);
      return arrived;
    },
  };
}
