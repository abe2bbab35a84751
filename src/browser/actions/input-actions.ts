import { isRecord, isText } from '../../common/records.ts';
import { urlHost } from '../addresses/guest-addresses.ts';
import { click } from './click.ts';
import { callOn, objectIdOf, refOf } from './elements.ts';
import { fileUpload } from './file-upload.ts';
import type { GuestAction } from './guest-host.ts';
import { keyArg, pressKey, type } from './keyboard-actions.ts';
import { pageFunction } from './page-function.ts';
import { badRequest, notInteractable } from './refusals.ts';
import { clip } from './text.ts';
import { inspectWriteTarget, submitMode } from './write-target.ts';
import { AGENT_WRITE_ACTIONS, checkHost, isWriteAction } from './writes.ts';

const SELECT_OPTIONS = pageFunction(new URL('page/select-options.ts', import.meta.url));
const MOST_VALUES = 100;
const LONGEST_VALUE = 1000;

/** Prepares a write: what it would be done to, and whether the person has to be asked first. */
const describe: GuestAction = async (host, tab, values, signal) => {
  const write = values.action;
  if (!isWriteAction(write)) {
    throw badRequest(
      `describe needs the write action to prepare: one of ${AGENT_WRITE_ACTIONS.join(', ')}`,
    );
  }
  if (write === 'press_key') keyArg(values);
  if (write === 'press_key' || submitMode(write, values)) host.assertRendering(tab);
  const target = await inspectWriteTarget(host, tab, write, values, signal);
  const { url } = host.pageInfo(tab);
  const site = urlHost(url);
  const request = await host.highRiskRequest(tab, write, values, site, target);
  const { role, name, password } = target;
  return { url, host: site, role, name, password, highRisk: request ?? null };
};

const selectOption: GuestAction = async (host, tab, values, signal) => {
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
  const element = refOf(tab, values);
  const { ref } = element;
  const objectId = await objectIdOf(host, tab, element, signal);
  const answer = await callOn(host, tab, ref, objectId, SELECT_OPTIONS, [wanted], signal);
  const { problem, labels } = isRecord(answer) ? answer : { problem: 'no-answer' };
  const selected = Array.isArray(labels) ? labels.filter(isText).map(clip) : [];
  switch (problem) {
    case undefined:
      return { ...host.pageInfo(tab), selected };
    case 'not-select':
      throw notInteractable(
        `element ${ref} is not a select (dropdown). For custom dropdowns, click to open them and click the option.`,
      );
    case 'disabled':
      throw notInteractable(`element ${ref} is disabled.`);
    case 'no-match':
      throw badRequest(`no option of ${ref} matches. Options: ${JSON.stringify(selected)}`);
    case 'single':
      throw badRequest(
        `${ref} allows one option, but several matched: ${JSON.stringify(selected)}`,
      );
    default:
      throw notInteractable(`element ${ref} did not accept the selection.`);
  }
};

/** What an agent does to a page as a person would. */
export const AGENT_INPUT_ACTIONS: Readonly<Record<string, GuestAction>> = {
  describe,
  click,
  type,
  press_key: pressKey,
  select_option: selectOption,
  file_upload: fileUpload,
};
