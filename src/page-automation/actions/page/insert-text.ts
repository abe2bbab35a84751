import type { dispatchComposition as DispatchComposition } from './dispatch-composition.ts';
import type { selectContent as SelectContent } from './select-content.ts';

interface EditContext extends EventTarget {
  readonly selectionStart: number;
  readonly selectionEnd: number;
  updateText(start: number, end: number, text: string): void;
  updateSelection(start: number, end: number): void;
}
declare const TextUpdateEvent: new (type: string, update: object) => Event;
/** Provided by `pageFunction`. */
declare const selectContent: typeof SelectContent;
declare const dispatchComposition: typeof DispatchComposition;

/**
 * Replaces the content of an element with a text, as if typed, but without the keyboard, because
 * the user may write in another page. Editors insert the text themselves after "beforeinput" or
 * "textInput", which `execCommand` does not cause.
 */
export function insertText(
  this: HTMLElement & { readonly editContext?: EditContext | null },
  text: string,
  lastKey: KeyboardEventInit,
): ReturnType<typeof SelectContent> {
  const selected = selectContent.call(this);
  if (selected === 'not-focused') return selected;
  const { ownerDocument, editContext } = this;
  const options = { bubbles: true, cancelable: true, composed: true };
  dispatchComposition(this, 'compositionstart');
  if (editContext) {
    const { selectionStart: updateRangeStart, selectionEnd: updateRangeEnd } = editContext;
    const caret = Math.min(updateRangeStart, updateRangeEnd) + text.length;
    const update = { updateRangeStart, updateRangeEnd, selectionStart: caret, selectionEnd: caret };
    editContext.updateText(updateRangeStart, updateRangeEnd, text);
    editContext.updateSelection(caret, caret);
    editContext.dispatchEvent(new TextUpdateEvent('textupdate', { text, ...update }));
  } else {
    // Many editors replace the range that the event names. In fields, it names none.
    const range = new Range();
    range.selectNodeContents(this);
    const targetRanges = this.isContentEditable ? [new StaticRange(range)] : [];
    const before = { ...options, inputType: 'insertText', data: text, targetRanges };
    const textInput = ownerDocument.createEvent('TextEvent');
    textInput.initTextEvent('textInput', true, true, ownerDocument.defaultView, text);
    const events = [new InputEvent('beforeinput', before), textInput];
    if (events.every((event) => this.dispatchEvent(event)))
      ownerDocument.execCommand('insertText', false, text);
  }
  dispatchComposition(this, 'compositionend', text);
  // Many pages react to text only when a key is released.
  this.dispatchEvent(new KeyboardEvent('keyup', { ...options, ...lastKey }));
  return selected;
}
