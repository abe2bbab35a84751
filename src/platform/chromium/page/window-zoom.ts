import { restoreZooms } from './views.ts';

/** The browser's zoom factors. */
const STEPS = [0.25, 1 / 3, 0.5, 2 / 3, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

/**
 * Compensates the browser's zoom of the whole window. Ctrl with the mouse wheel can zoom it before
 * a page prevents that, and the user could not undo it. So the outer page is scaled by the inverse
 * factor, and each view gets its own zoom back.
 */
export function undoWindowZoom(): void {
  // A minimized window has no size.
  if (outerWidth === 0) return;
  // The window's edge also makes a difference, but less than one zoom step. The screen's scale
  // makes none.
  const measured = outerWidth / innerWidth;
  const distance = (step: number) => Math.abs(step - measured);
  const zoom = STEPS.reduce((best, step) => (distance(step) < distance(best) ? step : best), 1);
  const unzoom = String(1 / zoom);
  const { style } = document.documentElement;
  if (style.getPropertyValue('--unzoom') === unzoom) return;
  style.setProperty('--unzoom', unzoom);
  restoreZooms();
}
