/**
 * Returns true if the element at this point was elsewhere in the latest screenshot. New elements do
 * not count: they may have replaced the old ones.
 */
export function hasMoved(x: number, y: number): boolean {
  /** Tolerance in pixels, because the browser rounds the edges of elements. */
  const EDGE = 2;
  const found = document.elementFromPoint(x, y);
  const before = found && globalThis.elementBoxes?.get(found);
  if (!before) return false;
  const { left, right, top, bottom } = before;
  return x < left - EDGE || x > right + EDGE || y < top - EDGE || y > bottom + EDGE;
}
