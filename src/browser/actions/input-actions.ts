import {
  AGENT_WRITE_ACTIONS,
  badRequest,
  inspectWriteTarget,
  isWriteAction,
  submitMode,
  urlHost,
} from '../../page-automation/index.ts';
import { click } from './click.ts';
import { fileUpload, uploadActionOf } from './file-upload.ts';
import type { GuestAction } from './guest-host.ts';
import { keyArg, pressKey, type } from './keyboard-actions.ts';
import { selectOption } from './select-option.ts';

/**
 * Describes the element that a write would act on, and the question that the user must answer
 * first.
 */
const describe: GuestAction = async (context, args) => {
  const { host, tab } = context;
  const action = args.action;
  if (!isWriteAction(action)) {
    throw badRequest(
      `describe needs the write action to prepare: one of ${AGENT_WRITE_ACTIONS.join(', ')}`,
    );
  }
  if (action === 'press_key') keyArg(args);
  if (action === 'press_key' || submitMode(action, args)) host.assertRendering(tab);
  const needed = action === 'file_upload' ? await uploadActionOf(context, args) : action;
  const target = await inspectWriteTarget(context, needed, args);
  const { url } = host.pageInfo(tab);
  const siteHost = urlHost(url);
  const request = await host.highRiskRequest(tab, needed, args, siteHost, target);
  const { role, nameForAgent: name, password } = target;
  return { url, host: siteHost, role, name, password, highRisk: request ?? null };
};

/** Actions that change something on the page, and `describe`, which prepares them. */
export const AGENT_INPUT_ACTIONS: Readonly<Record<string, GuestAction>> = {
  describe,
  click,
  type,
  press_key: pressKey,
  select_option: selectOption,
  file_upload: fileUpload,
};
