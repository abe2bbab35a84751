import type { createPageGlobals } from '../page-bridge/globals.ts';

declare global {
  /** All members are optional, because a page must also report that the bridge is missing. */
  interface Window extends Partial<ReturnType<typeof createPageGlobals>> {}
}

interface CommonModel {
  readonly locale: string;
  readonly heading: string;
  readonly summary: string;
}

/** Parameters that the app passes in the page's address. */
export const query = new URLSearchParams(location.search);

const theme = query.get('theme');
if (theme === 'light' || theme === 'dark') document.documentElement.dataset.theme = theme;

/** Returns the page's element with this id. Throws if it is missing. */
export function element<Kind extends Element>(id: string, kind: new () => Kind): Kind {
  const found = document.getElementById(id);
  if (found instanceof kind) return found;
  throw new Error(`The page has no ${kind.name} "${id}".`);
}

/** Sets the element's text, or hides the element if there is none. */
export function setElementText(id: string, text: string | undefined): void {
  const target = element(id, HTMLElement);
  target.textContent = text ?? '';
  target.hidden = !text;
}

/**
 * Returns the page's texts, which the app passes in the address, and shows those that are the same
 * on every such page.
 */
export function showModel<Model extends CommonModel>(): Model {
  const model: Model = JSON.parse(query.get('state') ?? '');
  document.documentElement.lang = model.locale;
  document.title = model.heading;
  showIcon();
  setElementText('heading', model.heading);
  setElementText('summary', model.summary);
  return model;
}

export function showIcon(): void {
  element('icon', HTMLImageElement).src = query.get('icon') ?? '';
}

/**
 * Shows the button as busy while `work` runs, or for good if it returns true, because the app then
 * loads another page. The button is never disabled meanwhile, or it would lose the focus.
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

/** Lets the Enter key press the page's main button, unless another element has the focus. */
export function clickOnEnter(id: string): void {
  addEventListener('keydown', ({ key, repeat }) => {
    const idle = document.activeElement === document.body;
    if (key === 'Enter' && !repeat && idle) element(id, HTMLButtonElement).click();
  });
}

/** Returns true if the app has started the requested action. */
export async function wasStarted(response: Promise<{ readonly ok: boolean }>): Promise<boolean> {
  const { ok } = await response.catch(() => ({ ok: false }));
  return ok;
}

/**
 * Copies a text. Works only during a click, because the app's pages have no other access to the
 * clipboard.
 */
export function copyText(text: string): boolean {
  const put = (event: ClipboardEvent) => {
    event.preventDefault();
    event.clipboardData?.setData('text/plain', text);
  };
  document.addEventListener('copy', put, { once: true });
  return document.execCommand('copy');
}
