import { restoreZooms } from './views.ts';

/** To which the browser zooms a window, step by step. */
const STEPS = [0.25, 1 / 3, 0.5, 2 / 3, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

/**
 * A quick hand on the control key and the wheel zooms the window before any page can refuse that, and
 * nothing in it would ever take that back. So the outer page grows as much as the browser has made it
 * smaller, and each view gets its own zoom back.
 */
export function undoWindowZoom(): void {
  // Minimised, it has no size.
  if (outerWidth === 0) return;
  // They differ by the window's edge too, but by less than a step. The screen has no part in it.
  const measured = outerWidth / innerWidth;
  const distance = (step: number) => Math.abs(step - measured);
  const zoom = STEPS.reduce((best, step) => (distance(step) < distance(best) ? step : best), 1);
  const unzoom = String(1 / zoom);
  const { style } = document.documentElement;
  if (style.getPropertyValue('--unzoom') === unzoom) return;
  style.setProperty('--unzoom', unzoom);
  restoreZooms();
}
