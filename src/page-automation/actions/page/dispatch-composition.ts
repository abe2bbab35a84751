/**
 * Tells a code editor that an input method starts to write, or that it ends with the given text.
 * Such editors add brackets and spaces to typed text, but not to that of an input method. Does
 * nothing for other elements.
 */
export function dispatchComposition(
  element: HTMLElement & { readonly editContext?: EventTarget | null },
  type: 'compositionstart' | 'compositionend',
  data = '',
): void {
  const { editContext } = element;
  // Comment fields can be marked as multi-line, too, but their spelling is checked.
  const isCode = element.ariaMultiLine === 'true' && !element.spellcheck;
  if (!isCode || !(editContext || element.matches('textarea'))) return;
  const options = { bubbles: true, cancelable: true, composed: true, data };
  (editContext ?? element).dispatchEvent(new CompositionEvent(type, options));
}
