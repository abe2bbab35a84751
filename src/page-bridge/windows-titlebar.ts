import { SIDEBAR_SELECTOR } from '../common/harness-selectors.ts';
import type { PageChannel } from '../common/page-channel.ts';
import { titlebarRequests } from '../shell/page-api.ts';
import css from './windows-titlebar.css' with { type: 'text' };

const LAYOUT_CLASS = 'ravk-desktop-windows-titlebar-layout';
const DRAG_REGION_ID = 'ravk-desktop-windows-drag-region';
const SIDEBAR_WIDTH = '--ravk-desktop-windows-sidebar-width';

const MODALS = 'dialog[open], [role=dialog], [role=alertdialog], [aria-modal=true]';
/** Attributes that can show or hide a dialog. */
const MODAL_ATTRIBUTES = ['open', 'style', 'class', 'hidden', 'aria-hidden', 'aria-modal', 'role'];

/**
 * On Windows, the page fills the window up to its top edge, where the caption buttons and the app's
 * menu lie above it. Keeps the page's content away from them, and lets the user move the window by
 * the rest of the strip.
 */
export function mountWindowsTitlebarLayout(document: Document, channel: PageChannel): void {
  if (!document.body) return;
  document.body.classList.add(LAYOUT_CLASS);
  const style = new CSSStyleSheet();
  style.replaceSync(css);
  // The page's content security policy can forbid style elements, but not these style sheets.
  document.adoptedStyleSheets.push(style);
  installDragRegion(document);
  trackSidebarLayout(document);
  closeMenuOnPress(document, channel);
}

/**
 * Adds the strip that moves the window. It is removed while the page shows a dialog, which may have
 * buttons there.
 */
function installDragRegion(document: Document): void {
  if (document.getElementById(DRAG_REGION_ID)) return;
  const region = document.createElement('div');
  region.id = DRAG_REGION_ID;
  region.ariaHidden = 'true';
  document.body.prepend(region);

  let scheduled = false;
  const follow = () => {
    scheduled = false;
    const isDialogOpen = [...document.querySelectorAll(MODALS)].some(isVisible);
    if (region.hidden === isDialogOpen) return;
    region.hidden = isDialogOpen;
    document.documentElement.toggleAttribute('data-ravk-no-drag', isDialogOpen);
  };
  const observer = new MutationObserver(() => {
    if (!scheduled) requestAnimationFrame(follow);
    scheduled = true;
  });
  follow();
  observer.observe(document, { childList: true, subtree: true, attributeFilter: MODAL_ATTRIBUTES });
}

function isVisible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  const { visibility, opacity } = getComputedStyle(element);
  return width > 0 && height > 0 && visibility !== 'hidden' && opacity !== '0';
}

/** Writes the width of the page's sidebar into a CSS variable. */
function trackSidebarLayout({ documentElement: root }: Document): void {
  const setWidth = (width: number) =>
    root.style.setProperty(SIDEBAR_WIDTH, `${Math.max(0, width)}px`);
  let column: Element | null | undefined;
  const sizes = new ResizeObserver(() => setWidth(column?.getBoundingClientRect().width ?? 0));
  const follow = () => {
    const found = root.querySelector(SIDEBAR_SELECTOR)?.parentElement ?? null;
    if (found === column) return;
    column = found;
    sizes.disconnect();
    // The observer also reports the first size.
    if (found) sizes.observe(found, { box: 'border-box' });
    else setWidth(0);
  };
  follow();
  new MutationObserver(follow).observe(root, { childList: true, subtree: true });
}

function closeMenuOnPress(document: Document, channel: PageChannel): void {
  const close = () => {
    channel.request(titlebarRequests.closeMenu).catch((error) => {
      console.warn('[desktop-titlebar] unable to close the application menu', error);
    });
  };
  document.addEventListener('pointerdown', close, { capture: true });
}
