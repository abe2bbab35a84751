import { isOneOf } from '../../common/records.ts';
import {
  type ActionContext,
  badRequest,
  type Click,
  clickElement,
  elementBox,
  elementToWrite,
  type ResolvedElement,
} from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction } from './guest-host.ts';

export const click: GuestAction = async (context, args, checkedTarget) => {
  const { host, tab, signal } = context;
  checkHost(tab, args);
  host.assertRendering(tab);
  const { button = 'left', doubleClick } = args;
  if (!isOneOf(['left', 'right', 'middle'], button)) {
    throw badRequest('button must be left, right or middle');
  }
  const element = await elementToWrite(context, args, checkedTarget);
  tab.blocked = undefined;
  await clickMiddle(context, element, { button, count: doubleClick === true ? 2 : 1 });
  return host.afterInput(tab, signal);
};

/** Scrolls to the element and clicks it, in its middle if possible. */
export async function clickMiddle(
  context: ActionContext,
  element: ResolvedElement,
  click: Click,
): Promise<void> {
  const { x, y, width, height } = await elementBox(context, element);
  await clickElement(context, element, { x: x + width / 2, y: y + height / 2 }, click);
}
