import type { ContextTarget } from '../bridge-channel.ts';

/** Describes the element under a right click, and the commands that it supports. */
export function describeTarget(event: MouseEvent): ContextTarget {
  const path = event.composedPath();
  const [target] = path;
  const link = path.find((node) => node instanceof HTMLAnchorElement && node.href !== '');
  const field = textField(target);
  const editable = field
    ? !field.readOnly && !field.disabled
    : target instanceof HTMLElement && target.isContentEditable;
  const hasSelection = selectedText(field).trim() !== '';
  const secret = field?.type === 'password';
  return {
    link: link instanceof HTMLAnchorElement ? link.href : undefined,
    hasSelection: hasSelection && !secret,
    image: showsPicture(target) ? { x: event.clientX, y: event.clientY } : undefined,
    editable,
    can: {
      undo: document.queryCommandEnabled('undo'),
      redo: document.queryCommandEnabled('redo'),
      cut: editable && hasSelection && !secret,
      copy: hasSelection && !secret,
      paste: editable,
      selectAll: true,
    },
    // Device pixels do not depend on the page's zoom.
    x: event.clientX * devicePixelRatio,
    y: event.clientY * devicePixelRatio,
  };
}

function textField(target: EventTarget | undefined) {
  if (target instanceof HTMLTextAreaElement) return target;
  // `selectionStart` is null for inputs that are no text fields.
  return target instanceof HTMLInputElement && target.selectionStart !== null ? target : undefined;
}

function selectedText(field: ReturnType<typeof textField>): string {
  if (!field) return String(getSelection());
  return field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
}

function showsPicture(target: EventTarget | undefined): boolean {
  if (target instanceof HTMLImageElement) return target.naturalWidth > 0;
  return target instanceof HTMLCanvasElement;
}
