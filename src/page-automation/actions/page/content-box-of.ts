/** Returns the place of a frame's content in the document around it, which can show it smaller. */
export function contentBoxOf(frame: HTMLElement) {
  const { x, y, width } = frame.getBoundingClientRect();
  const { paddingLeft, paddingTop } = getComputedStyle(frame);
  const scale = width / frame.offsetWidth;
  const left = frame.clientLeft + Number.parseFloat(paddingLeft);
  const top = frame.clientTop + Number.parseFloat(paddingTop);
  return { x: x + left * scale, y: y + top * scale, scale };
}
