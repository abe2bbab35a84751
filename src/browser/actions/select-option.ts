import { isText } from '../../common/records.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction } from './guest-host.ts';
import { badRequest } from './refusals.ts';
import { selectOptions } from './select-options.ts';
import { elementToWrite } from './write-target.ts';

const MOST_VALUES = 100;
const LONGEST_VALUE = 1000;

export const selectOption: GuestAction = async (host, tab, values, signal, judged) => {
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
  const element = await elementToWrite(host, tab, values, signal, judged);
  const selected = await selectOptions(host, tab, element, wanted, signal);
  return { ...host.pageInfo(tab), selected };
};
