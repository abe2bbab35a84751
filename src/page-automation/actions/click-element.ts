import type { Protocol } from 'devtools-protocol';
import { isFiniteNumber } from '../../common/records.ts';
import { wait } from '../../common/wait.ts';
import { CONTENT_BOX } from './content-box.ts';
import { functionCall, nodeCommand, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import { type ActionContext, sendCommand } from './page-host.ts';
import { notInteractable } from './refusals.ts';
import { withReservedInput } from './reserved-input.ts';
import { CLICKABLE_SELECTOR } from './write-target.ts';

export interface Click {
  readonly button: 'left' | 'right' | 'middle';
  readonly count: 1 | 2 | 3;
  /** Modifier keys as returned by `modifierBits`. */
  readonly modifiers?: number;
}

type MouseEventParameters = Omit<Protocol.Input.DispatchMouseEventRequest, 'x' | 'y'>;

interface Point {
  readonly x: number;
  readonly y: number;
}

const AIM_CLICK = pageFunction(new URL('page/aim-click.ts', import.meta.url), CONTENT_BOX);

/** Maps mouse buttons to their bits in `MouseEvent.buttons`. */
const BUTTON_BITS = { left: 1, right: 2, middle: 4 } as const;
/** A dialog that was just closed can still cover the element while it fades out. */
const FADE_OUT_MS = 300;
/**
 * The mouse button is released here if it was pressed on something else, such as a frame of another
 * site or the next page. Without a release on the same element, there is no click.
 */
const OUTSIDE_PAGE = { x: -1, y: -1 };

/**
 * Clicks the given element or nothing: at the requested point if that hits the element, otherwise
 * at another point of it. The user may have allowed a click on this element only.
 */
export async function clickElement(
  context: ActionContext,
  element: ResolvedElement,
  requestedPoint: Point,
  { button, count, modifiers = 0 }: Click,
): Promise<void> {
  const { signal } = context;
  const { ref } = element;
  // A pressed button must be released even if the request was cancelled.
  const always = { ...context, signal: new AbortController().signal };

  async function press(aim: string): Promise<void> {
    let point = requestedPoint;
    async function ask(question: 'find' | 'arrived', value: unknown): Promise<unknown> {
      const call = functionCall(`function (value) { return this.${question}(value); }`, [value]);
      const parameters = { objectId: aim, ...call };
      const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', parameters);
      return result.value;
    }
    const takeAim = async () => {
      const find = () => ask('find', point);
      const found = (await find()) ?? (await wait(FADE_OUT_MS, signal).then(find));
      if (!isPoint(found)) {
        throw notInteractable(
          `element ${ref} cannot be clicked: another element covers it, or it ignores clicks. Nothing was clicked. Call browser_snapshot and close any dialog or banner that covers it. If a table shows this column twice, use the same row of the other copy. To choose an option in an open list, you can also use the arrow keys and Enter.`,
        );
      }
      point = found;
    };
    const send = (event: MouseEventParameters, by = context) =>
      sendCommand(by, 'Input.dispatchMouseEvent', { ...point, modifiers, ...event });

    await takeAim();
    await send({ type: 'mouseMoved' });
    // Something that opens on hover can cover the element.
    await takeAim();
    for (let clickCount = 1; clickCount <= count; clickCount += 1) {
      let arrived = false;
      try {
        const buttons = BUTTON_BITS[button];
        await send({ type: 'mousePressed', button, buttons, clickCount });
        arrived = (await ask('arrived', clickCount)) === true;
      } finally {
        const release = { button, buttons: 0, clickCount, ...(!arrived && OUTSIDE_PAGE) };
        await send({ type: 'mouseReleased', ...release }, always);
      }
      if (!arrived) break;
    }
  }

  const aim = { controls: CLICKABLE_SELECTOR, isText: element.isText === true };
  if (!(await withReservedInput(context, element, AIM_CLICK, aim, press))) {
    throw notInteractable(
      `element ${ref} moved before it could be clicked. Nothing was clicked. Call browser_snapshot, then click it again.`,
    );
  }
}

function isPoint(value: unknown): value is Point {
  const { x, y } = Object(value);
  return isFiniteNumber(x) && isFiniteNumber(y);
}
