import { isOneOf } from '../../common/records.ts';
import {
  badRequest,
  clickElement,
  elementBox,
  elementToWrite,
  inspectElementOf,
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
  // Remembers the password fields before the click can turn one into a text field.
  if (!checkedTarget) await inspectElementOf(context, element, undefined);
  const { x, y, width, height } = await elementBox(context, element);
  const middle = { x: x + width / 2, y: y + height / 2 };
  tab.blocked = undefined;
  const count = doubleClick === true ? 2 : 1;
  await clickElement(context, element, middle, { button, count });
  return host.afterInput(tab, signal);
};
