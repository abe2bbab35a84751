import {
  AGENT_WRITE_ACTIONS,
  badRequest,
  inspectWriteTarget,
  isWriteAction,
  submitMode,
  urlHost,
} from '../../page-automation/index.ts';
import { click } from './click.ts';
import { fileUpload } from './file-upload.ts';
import type { GuestAction } from './guest-host.ts';
import { keyArg, pressKey, type } from './keyboard-actions.ts';
import { selectOption } from './select-option.ts';

/** Prepares a write: what it would be done to, and whether the person has to be asked first. */
const describe: GuestAction = async (context, values) => {
  const { host, tab } = context;
  const write = values.action;
  if (!isWriteAction(write)) {
    throw badRequest(
      `describe needs the write action to prepare: one of ${AGENT_WRITE_ACTIONS.join(', ')}`,
    );
  }
  if (write === 'press_key') keyArg(values);
  if (write === 'press_key' || submitMode(write, values)) host.assertRendering(tab);
  const target = await inspectWriteTarget(context, write, values);
  const { url } = host.pageInfo(tab);
  const site = urlHost(url);
  const request = await host.highRiskRequest(tab, write, values, site, target);
  const { role, name, password } = target;
  return { url, host: site, role, name, password, highRisk: request ?? null };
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
