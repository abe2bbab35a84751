import type { Bounds } from '../../platform.ts';

const CONTROLS =
  'a, button, input, select, textarea, summary, video, canvas, iframe, [role=button], [role=tab], ' +
  '[role=menuitem], [contenteditable], [tabindex], [data-ravk-no-drag]';
/**
 * Height of the checked area. It is larger than the one that moves the window, for controls that
 * scroll there.
 */
const TOP_HEIGHT = 90;

/**
 * Reports the areas of all controls at the top of the page, because the user must not move the
 * window by them.
 */
export function reportControls(report: (boxes: readonly Bounds[]) => void): void {
  let reported = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const update = () => {
    timer = undefined;
    const boxes: Bounds[] = [];
    for (const control of document.querySelectorAll(CONTROLS)) {
      const { x, y, width, height } = control.getBoundingClientRect();
      if (y >= TOP_HEIGHT || y + height <= 0 || width === 0) continue;
      // Device pixels do not depend on the page's zoom.
      const scale = devicePixelRatio;
      boxes.push({ x: x * scale, y: y * scale, width: width * scale, height: height * scale });
    }
    const text = JSON.stringify(boxes);
    if (text !== reported) report(boxes);
    reported = text;
  };
  const scheduleUpdate = () => {
    if (timer === undefined) timer = setTimeout(update, 50);
  };
  addEventListener('load', scheduleUpdate);
  addEventListener('resize', scheduleUpdate);
  addEventListener('click', scheduleUpdate);
  // A dialog that opens by itself usually takes the focus.
  addEventListener('focusin', scheduleUpdate);
  addEventListener(
    'pointermove',
    ({ clientY }) => {
      if (clientY < TOP_HEIGHT) scheduleUpdate();
    },
    { passive: true },
  );
}
