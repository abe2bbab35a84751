import type { Bounds } from '../../platform.ts';

const CONTROLS =
  'a, button, input, select, textarea, summary, video, canvas, iframe, [role=button], [role=tab], ' +
  '[role=menuitem], [contenteditable], [tabindex], [data-ravk-no-drag]';
/** A little more than the strip that moves the window, so that its controls are known in time. */
const TOP_HEIGHT = 90;

/** The window is moved by the top of the page, except where the page has something to press. */
export function followControls(tell: (boxes: readonly Bounds[]) => void): void {
  let told = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    timer = undefined;
    const boxes: Bounds[] = [];
    for (const control of document.querySelectorAll(CONTROLS)) {
      const { x, y, width, height } = control.getBoundingClientRect();
      if (y >= TOP_HEIGHT || y + height <= 0 || width === 0) continue;
      // In device pixels, which do not change with the page's zoom.
      const scale = devicePixelRatio;
      boxes.push({ x: x * scale, y: y * scale, width: width * scale, height: height * scale });
    }
    const text = JSON.stringify(boxes);
    if (text !== told) tell(boxes);
    told = text;
  };
  const soon = () => {
    if (timer === undefined) timer = setTimeout(follow, 50);
  };
  addEventListener('load', soon);
  addEventListener('resize', soon);
  addEventListener('click', soon);
  // What opens by itself mostly takes the keyboard.
  addEventListener('focusin', soon);
  addEventListener(
    'pointermove',
    ({ clientY }) => {
      if (clientY < TOP_HEIGHT) soon();
    },
    { passive: true },
  );
}
