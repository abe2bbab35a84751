import { isRecord } from '../../common/records.ts';
import { wait } from '../../common/wait.ts';
import { functionCall, nodeCommand, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { notInteractable } from './refusals.ts';
import { withReservedInput } from './reserved-input.ts';
import { CLICKABLE_SELECTOR } from './write-target.ts';

export interface Click {
  readonly button: 'left' | 'right' | 'middle';
  readonly count: 1 | 2 | 3;
  /** The held keys, as `modifierBits` has them. */
  readonly modifiers?: number;
}

const AIM_CLICK = pageFunction(new URL('page/aim-click.ts', import.meta.url));

/** From a mouse button to its bit among those that are held. */
const BUTTONS = { left: 1, right: 2, middle: 4 } as const;
/** A dialog that has just been closed may still fade away. */
const FADING_MS = 300;
/**
 * Where a button comes up that has gone down on something else, as in another site's frame or on the next
 * page: that is no click.
 */
const ASIDE = { x: -1, y: -1 };

/**
 * Lands on the element that was meant, which is the one that the person was asked about, or nowhere: at
 * the wanted point where that reaches it, else elsewhere on it.
 */
export async function clickElement(
  context: ActionContext,
  element: ResolvedElement,
  wanted: { readonly x: number; readonly y: number },
  { button, count, modifiers = 0 }: Click,
): Promise<void> {
  const { host, tab, signal } = context;
  const { ref } = element;
  // A button that has gone down comes up again, also when nobody waits for it any more.
  const { signal: never } = new AbortController();

  async function press(aim: string | undefined): Promise<void> {
    let point: object = wanted;
    async function ask(question: 'find' | 'arrived', value: unknown): Promise<unknown> {
      const call = functionCall(`function (value) { return this.${question}(value); }`, [value]);
      const parameters = { objectId: aim, ...call };
      const method = 'Runtime.callFunctionOn';
      const { result } = await nodeCommand(context, ref, method, parameters);
      return Object(result).value;
    }
    const takeAim = async () => {
      const find = () => ask('find', point);
      const found = (await find()) ?? (await wait(FADING_MS, signal).then(find));
      if (!isRecord(found)) {
        throw notInteractable(
          `a click on element ${ref} would not reach it: something else on the page lies over it, or it takes no clicks. Nothing was clicked. Call browser_snapshot; a dialog or a banner may have to be closed first. What a list offers can also be chosen with the arrow keys and Enter.`,
        );
      }
      point = found;
    };
    const send = (type: string, more: object, until = signal) =>
      host.command(tab, 'Input.dispatchMouseEvent', { type, ...point, modifiers, ...more }, until);

    await takeAim();
    await send('mouseMoved', {});
    // What opens under the mouse may lie over the element.
    await takeAim();
    for (let clickCount = 1; clickCount <= count; clickCount += 1) {
      let arrived = false;
      try {
        await send('mousePressed', { button, buttons: BUTTONS[button], clickCount });
        arrived = (await ask('arrived', clickCount)) === true;
      } finally {
        const release = { button, buttons: 0, clickCount, ...(!arrived && ASIDE) };
        await send('mouseReleased', release, never);
      }
      if (!arrived) break;
    }
  }

  if (!(await withReservedInput(context, element, AIM_CLICK, CLICKABLE_SELECTOR, press))) {
    throw notInteractable(
      `element ${ref} moved away from under the mouse, so it was not clicked, and nothing else was. Call browser_snapshot to see what the page shows now.`,
    );
  }
}
