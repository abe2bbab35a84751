import { isOneOf, isRecord } from '../../common/records.ts';
import { callOn, elementBox, objectIdOf, refOf } from './elements.ts';
import type { GuestAction } from './guest-host.ts';
import { pageFunction } from './page-function.ts';
import { badRequest, notInteractable } from './refusals.ts';
import { CONTROLS } from './write-target.ts';
import { checkHost } from './writes.ts';

const FIND_CLICK_POINT = pageFunction(new URL('page/find-click-point.ts', import.meta.url));

/** From a mouse button to its bit among those that are held. */
const BUTTONS = { left: 1, right: 2, middle: 4 } as const;

/** Lands on the element that was meant, which is the one that the person was asked about, or nowhere. */
export const click: GuestAction = async (host, tab, values, signal) => {
  checkHost(tab, values);
  host.assertRendering(tab);
  const element = refOf(tab, values);
  const { button = 'left', doubleClick } = values;
  if (!isOneOf(['left', 'right', 'middle'], button)) {
    throw badRequest('button must be left, right or middle');
  }
  const { x, y, width, height } = await elementBox(host, tab, element, signal);
  const objectId = await objectIdOf(host, tab, element, signal);
  let point: object = { x: x + width / 2, y: y + height / 2 };
  const find = () =>
    callOn(host, tab, element.ref, objectId, FIND_CLICK_POINT, [point, CONTROLS], signal);
  const aim = async () => {
    // A dialog that has just been closed may still fade away.
    const found = (await find()) ?? (await host.pause(host.settleMs, signal).then(find));
    if (!isRecord(found)) {
      throw notInteractable(
        `a click on element ${element.ref} would not reach it: something else on the page lies over it, or it takes no clicks. Nothing was clicked. Call browser_snapshot; a dialog or a banner may have to be closed first.`,
      );
    }
    point = found;
  };
  const send = (type: string, more: object = {}) =>
    host.command(tab, 'Input.dispatchMouseEvent', { type, ...point, ...more }, signal);

  tab.blocked = undefined;
  await aim();
  await send('mouseMoved');
  // What opens under the mouse may lie over the element.
  await aim();
  for (const clickCount of doubleClick === true ? [1, 2] : [1]) {
    await send('mousePressed', { button, buttons: BUTTONS[button], clickCount });
    await send('mouseReleased', { button, buttons: 0, clickCount });
  }
  return host.afterInput(tab, signal);
};
