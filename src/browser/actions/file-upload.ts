import { basename, isAbsolute } from 'node:path';
import { isText } from '../../common/records.ts';
import {
  type ActionArguments,
  type ActionContext,
  badRequest,
  chooseFiles,
  elementToWrite,
  findFileField,
  type OpenFileDialog,
  realPathOf,
  refOf,
  resolveElement,
  type UploadErrors,
  type WriteAction,
  workspaceUploadFiles,
} from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import { clickMiddle } from './click.ts';
import type { GuestAction, GuestHost, GuestTab } from './guest-host.ts';

const OUTSIDE_WORKSPACE =
  "only files inside this session's workspace folder can be uploaded; nothing was uploaded.";
const missingFile = (name: string) => badRequest(`${name} is not an existing file`);
const ERRORS: UploadErrors = {
  noWorkspace: () =>
    badRequest("workspaceRoot must be the absolute path of the session's workspace folder"),
  unreadableWorkspace: () =>
    badRequest(`the workspace folder cannot be read; ${OUTSIDE_WORKSPACE}`),
  invalidPath: () => badRequest('each path must be an absolute file path'),
  outside: (name) => badRequest(`${name} is outside the workspace folder; ${OUTSIDE_WORKSPACE}`),
  missing: missingFile,
  notFile: missingFile,
};

/** Asks for a confirmation itself, because it may have to click the element. */
export const fileUpload: GuestAction = async (context, args) => {
  const { host, tab, signal } = context;
  const { workspaceRoot, paths } = args;
  checkHost(tab, args);
  if (isText(workspaceRoot) && !(await isSessionWorkspace(tab, workspaceRoot))) {
    throw badRequest(`workspaceRoot is not this session's workspace folder; ${OUTSIDE_WORKSPACE}`);
  }
  const isRelative = (path: unknown) => isText(path) && !isAbsolute(path);
  if (Array.isArray(paths) && paths.some(isRelative)) throw ERRORS.invalidPath();
  const files = await workspaceUploadFiles(workspaceRoot, paths, ERRORS);
  const action = await uploadActionOf(context, args);
  const checkedTarget = await host.assertConfirmed(tab, action, args, signal);
  const element = await elementToWrite(context, args, checkedTarget);
  const openDialog: OpenFileDialog = async (withoutSubmitting) => {
    host.assertRendering(tab);
    return host.catchFileDialog(tab, async () => {
      await withoutSubmitting(() => clickMiddle(context, element, { button: 'left', count: 1 }));
      await host.pause(host.settleMs, signal);
    });
  };
  const click = action === 'click' ? openDialog : undefined;
  const note = await chooseFiles(context, element, files, click);
  const names = files.map((file) => basename(file));
  return { ...host.pageInfo(tab), files: names, ...(note !== undefined && { note }) };
};

/** Returns the action that an upload needs. A button without a file field must be clicked. */
export async function uploadActionOf(
  context: ActionContext<GuestHost, GuestTab>,
  args: ActionArguments,
): Promise<WriteAction> {
  const element = await resolveElement(context, refOf(context.tab, args));
  return (await findFileField(context, element)) === undefined ? 'click' : 'file_upload';
}

/** Returns true unless the tab's key names another folder than the harness does. */
async function isSessionWorkspace({ workspaceKey }: GuestTab, root: string): Promise<boolean> {
  const folder = /^cwd:(.*)$/s.exec(workspaceKey)?.[1];
  if (folder === undefined) return true;
  return isAbsolute(folder) && (await realPathOf(folder)) === (await realPathOf(root));
}
