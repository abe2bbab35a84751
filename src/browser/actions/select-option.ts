import { isText } from '../../common/records.ts';
import { badRequest, elementToWrite, selectOptions } from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction } from './guest-host.ts';

const MAX_VALUES = 100;
const MAX_VALUE_LENGTH = 1000;

export const selectOption: GuestAction = async (context, args, checkedTarget) => {
  const { tab } = context;
  checkHost(tab, args);
  const requested = args.values;
  const isValue = (value: unknown) => isText(value) && value.length <= MAX_VALUE_LENGTH;
  if (
    !Array.isArray(requested) ||
    !requested.length ||
    requested.length > MAX_VALUES ||
    !requested.every(isValue)
  ) {
    throw badRequest('values must be a non-empty list of option values or labels');
  }
  const element = await elementToWrite(context, args, checkedTarget);
  const selected = await selectOptions(context, element, requested);
  return { ...context.host.pageInfo(context.tab), selected };
};
