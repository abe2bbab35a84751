import { isOneOf, isRecord } from '../../common/records.ts';
import { elementBox, functionCall, nodeCommand, refOf } from './elements.ts';
import type { GuestAction } from './guest-host.ts';
import { pageFunction } from './page-function.ts';
import { badRequest, notInteractable } from './refusals.ts';
import { reserve } from './reserved-input.ts';
import { CONTROLS, resolveElement } from './write-target.ts';
import { checkHost } from './writes.ts';

const AIM_CLICK = pageFunction(new URL('page/aim-click.ts', import.meta.url));

/** From a mouse button to its bit among those that are held. */
const BUTTONS = { left: 1, right: 2, middle: 4 } as const;

/** Lands on the element that was meant, which is the one that the person was asked about, or nowhere. */
export const click: GuestAction = async (host, tab, values, signal) => {
  checkHost(tab, values);
  host.assertRendering(tab);
  const { ref, node } = refOf(tab, values);
  const { button = 'left', doubleClick } = values;
  if (!isOneOf(['left', 'right', 'middle'], button)) {
    throw badRequest('button must be left, right or middle');
  }
  const { x, y, width, height } = await elementBox(host, tab, { ref, node }, signal);
  const element = await resolveElement(host, tab, { ref, node }, signal);
  // A button that has gone down comes up again, also when nobody waits for it any more.
  const { signal: never } = new AbortController();
  const held = BUTTONS[button];

  async function press(aim: string | undefined): Promise<void> {
    let point: object = { x: x + width / 2, y: y + height / 2 };
    const find = async () => {
      const call = functionCall('function (point) { return this.find(point); }', [point]);
      const parameters = { objectId: aim, ...call };
      const method = 'Runtime.callFunctionOn';
      const { result } = await nodeCommand(host, tab, ref, method, parameters, signal);
      return Object(result).value;
    };
    const takeAim = async () => {
      // A dialog that has just been closed may still fade away.
      const found = (await find()) ?? (await host.pause(host.settleMs, signal).then(find));
      if (!isRecord(found)) {
        throw notInteractable(
          `a click on element ${ref} would not reach it: something else on the page lies over it, or it takes no clicks. Nothing was clicked. Call browser_snapshot; a dialog or a banner may have to be closed first.`,
        );
      }
      point = found;
    };
    const send = (type: string, more: object = {}) =>
      host.command(tab, 'Input.dispatchMouseEvent', { type, ...point, ...more }, never);

    await takeAim();
    await send('mouseMoved');
    // What opens under the mouse may lie over the element.
    await takeAim();
    for (const clickCount of doubleClick === true ? [1, 2] : [1]) {
      await send('mousePressed', { button, buttons: held, clickCount });
      await send('mouseReleased', { button, buttons: 0, clickCount });
    }
  }

  tab.blocked = undefined;
  if (!(await reserve(host, tab, element, AIM_CLICK, CONTROLS, press, signal))) {
    throw notInteractable(
      `element ${ref} moved away from under the mouse, so it was not clicked, and nothing else was. Call browser_snapshot to see what the page shows now.`,
    );
  }
  return host.afterInput(tab, signal);
};
