import type { dispatchComposition as DispatchComposition } from './dispatch-composition.ts';

/** Provided by `pageFunction`. */
declare const dispatchComposition: typeof DispatchComposition;

/**
 * Until `end` is called, the given key, or text if there is no key, reaches only this element. All other keys are
 * blocked, because they come from a user who types elsewhere in the window while this page has the keyboard focus.
 * `end` returns true if the input has arrived.
 */
export function reserveInput(
  this: HTMLElement & { readonly editContext?: EventTarget | null },
  key: string | undefined,
) {
  const TIMEOUT_MS = 20_000;
  const { defaultView } = this.ownerDocument;
  // Events inside a frame are not visible here.
  const isFrame = this.matches('iframe, frame');
  let arrived = isFrame;
  /** The text that has arrived. */
  let text = '';

  /** Events in a closed shadow tree have its host as their target. */
  const targets: Element[] = [this];
  for (let root = this.getRootNode(); 'host' in root; ) {
    const { host } = root as ShadowRoot;
    if (host.shadowRoot !== root) targets.push(host);
    root = host.getRootNode();
  }
  const isTarget = (target: Partial<HTMLElement> | undefined) =>
    targets.some((place) => place === target) ||
    (target?.isContentEditable === true && target.contains?.(this) === true);

  const isReservedInput = (event: Event) => ('key' in event ? event.key : undefined) === key;

  function watch(event: Event & { readonly data?: string | null }): void {
    if (!event.isTrusted) return;
    if (isReservedInput(event) && isTarget(event.composedPath()[0])) {
      arrived = true;
      text = event.data ?? '';
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  /** Editors with an `EditContext` get typed text as "textupdate" events. */
  const { editContext } = this;
  const onTextUpdate = (event: Event & { readonly text?: string }) => {
    arrived ||= event.isTrusted;
    text = event.text ?? '';
  };
  editContext?.addEventListener('textupdate', onTextUpdate);
  const types = key === undefined ? ['keydown', 'beforeinput'] : ['keydown'];
  for (const type of types) defaultView?.addEventListener(type, watch, true);
  if (key === undefined) dispatchComposition(this, 'compositionstart');

  const end = (): boolean => {
    clearTimeout(deadline);
    if (key === undefined) dispatchComposition(this, 'compositionend', text);
    editContext?.removeEventListener('textupdate', onTextUpdate);
    for (const type of types) defaultView?.removeEventListener(type, watch, true);
    return arrived;
  };
  // If the app loses the connection, the user must still be able to type.
  const deadline = setTimeout(end, TIMEOUT_MS);

  return {
    /** Returns true if the element has the focus of the whole page. */
    hasFocus: () => {
      // When the page borrows the keyboard focus, its frame gets the focus later or not at all.
      if (isFrame) return false;
      if (defaultView?.frameElement) this.focus({ focusVisible: false });
      const { activeElement } = this.getRootNode() as Document | ShadowRoot;
      return this.ownerDocument.hasFocus() && isTarget(activeElement as HTMLElement);
    },
    end,
  };
}
