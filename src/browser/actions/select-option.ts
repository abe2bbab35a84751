import { isText } from '../../common/records.ts';
import { badRequest, elementToWrite, selectOptions } from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction } from './guest-host.ts';

const MOST_VALUES = 100;
const LONGEST_VALUE = 1000;

export const selectOption: GuestAction = async (context, values, judged) => {
  const { tab } = context;
  checkHost(tab, values);
  const wanted = values.values;
  const isValue = (value: unknown) => isText(value) && value.length <= LONGEST_VALUE;
  if (
    !Array.isArray(wanted) ||
    !wanted.length ||
    wanted.length > MOST_VALUES ||
    !wanted.every(isValue)
  ) {
    throw badRequest('values must be a non-empty list of option values or labels');
  }
  const element = await elementToWrite(context, values, judged);
  const selected = await selectOptions(context, element, wanted);
  return { ...context.host.pageInfo(context.tab), selected };
};
