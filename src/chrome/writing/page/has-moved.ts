/** Whether what is there now was elsewhere in the agent's latest picture. What is new may stand for the same. */
export function hasMoved(x: number, y: number): boolean {
  /** Where two elements meet, the browser rounds. */
  const EDGE = 2;
  const found = document.elementFromPoint(x, y);
  const before = found && globalThis.pictured?.get(found);
  if (!before) return false;
  const { left, right, top, bottom } = before;
  return x < left - EDGE || x > right + EDGE || y < top - EDGE || y > bottom + EDGE;
}
