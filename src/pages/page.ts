import type { createPageGlobals } from '../page-bridge/globals.ts';

declare global {
  /** A page that runs without the bridge still has to say so. */
  interface Window extends Partial<ReturnType<typeof createPageGlobals>> {}
}

/** What the app tells a page in its address. */
export const query = new URLSearchParams(location.search);

const theme = query.get('theme');
if (theme === 'light' || theme === 'dark') document.documentElement.dataset.theme = theme;

/** The element of that id in the page's own markup. */
export function element<Kind extends Element>(id: string, kind: new () => Kind): Kind {
  const found = document.getElementById(id);
  if (found instanceof kind) return found;
  throw new Error(`The page has no ${kind.name} "${id}".`);
}

/** Says a text, or takes its element out of the page when there is none. */
export function setElementText(id: string, text: string | undefined): void {
  const place = element(id, HTMLElement);
  place.textContent = text ?? '';
  place.hidden = !text;
}

export function showIcon(): void {
  element('icon', HTMLImageElement).src = query.get('icon') ?? '';
}

/**
 * A button that is busy while its work runs, and for good when the work answers true: the app then
 * draws another page. It is never disabled meanwhile, which would take the keyboard's place away.
 */
export function bindBusyButton(
  id: string,
  { label, busyLabel }: { readonly label: string; readonly busyLabel: string },
  work: (() => Promise<boolean>) | undefined,
): void {
  const button = element(id, HTMLButtonElement);
  const show = (busy: boolean) => {
    button.textContent = busy ? busyLabel : label;
    button.ariaDisabled = String(busy);
  };
  show(false);
  button.disabled = !work;
  button.addEventListener('click', async () => {
    if (!work || button.ariaDisabled === 'true') return;
    show(true);
    show(await work());
  });
}

/** Return presses the page's main button, as in a dialog, unless something else has the keyboard. */
export function clickOnEnter(id: string): void {
  addEventListener('keydown', ({ key, repeat }) => {
    const idle = document.activeElement === document.body;
    if (key === 'Enter' && !repeat && idle) element(id, HTMLButtonElement).click();
  });
}

/** Whether the app began what the page asked for. */
export async function wasStarted(answer: Promise<{ readonly ok: boolean }>): Promise<boolean> {
  const { ok } = await answer.catch(() => ({ ok: false }));
  return ok;
}

/** Only within a click. A page of ours has no other right to the clipboard. */
export function copyText(text: string): boolean {
  const put = (event: ClipboardEvent) => {
    event.preventDefault();
    event.clipboardData?.setData('text/plain', text);
  };
  document.addEventListener('copy', put, { once: true });
  return document.execCommand('copy');
}
