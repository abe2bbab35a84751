import { basename, isAbsolute } from 'node:path';
import { isText } from '../../common/records.ts';
import {
  badRequest,
  chooseFiles,
  elementToWrite,
  findUploadFiles,
  realPathOf,
  type UploadErrors,
} from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction, GuestTab } from './guest-host.ts';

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

export const fileUpload: GuestAction = async (context, args, checkedTarget) => {
  const { tab } = context;
  const { workspaceRoot, paths } = args;
  checkHost(tab, args);
  if (isText(workspaceRoot) && !(await isSessionWorkspace(tab, workspaceRoot))) {
    throw badRequest(`workspaceRoot is not this session's workspace folder; ${OUTSIDE_WORKSPACE}`);
  }
  const isRelative = (path: unknown) => isText(path) && !isAbsolute(path);
  if (Array.isArray(paths) && paths.some(isRelative)) throw ERRORS.invalidPath();
  const files = await findUploadFiles(workspaceRoot, paths, ERRORS);
  const element = await elementToWrite(context, args, checkedTarget);
  await chooseFiles(context, element, files);
  return { ...context.host.pageInfo(context.tab), files: files.map((file) => basename(file)) };
};

/** Returns true unless the tab's key names another folder than the harness does. */
async function isSessionWorkspace({ workspaceKey }: GuestTab, root: string): Promise<boolean> {
  const folder = /^cwd:(.*)$/s.exec(workspaceKey)?.[1];
  if (folder === undefined) return true;
  return isAbsolute(folder) && (await realPathOf(folder)) === (await realPathOf(root));
}
