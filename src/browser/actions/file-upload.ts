import { stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { isWithin } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import {
  type ActionArguments,
  badRequest,
  chooseFiles,
  elementToWrite,
  realPathOf,
} from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction, GuestTab } from './guest-host.ts';

const MOST_FILES = 20;
const LONGEST_PATH = 4096;
const OUTSIDE_WORKSPACE =
  "only files inside this session's workspace folder can be uploaded; nothing was uploaded.";

export const fileUpload: GuestAction = async (context, values, judged) => {
  const { tab } = context;
  checkHost(tab, values);
  const root = await uploadRoot(tab, values);
  const files = await uploadPaths(root, values);
  const element = await elementToWrite(context, values, judged);
  await chooseFiles(context, element, files);
  return { ...context.host.pageInfo(context.tab), files: files.map((file) => basename(file)) };
};

/** The real path of the session's workspace folder, which the harness names and the tab's key confirms. */
async function uploadRoot(
  { workspaceKey }: GuestTab,
  { workspaceRoot }: ActionArguments,
): Promise<string> {
  if (!isAbsolutePath(workspaceRoot)) {
    throw badRequest("workspaceRoot must be the absolute path of the session's workspace folder");
  }
  const root = await realPathOf(workspaceRoot);
  if (root === undefined || !(await stat(root)).isDirectory()) {
    throw badRequest(`the workspace folder cannot be read; ${OUTSIDE_WORKSPACE}`);
  }
  const folder = /^cwd:(.*)$/s.exec(workspaceKey)?.[1];
  if (folder !== undefined && (!isAbsolute(folder) || (await realPathOf(folder)) !== root)) {
    throw badRequest(`workspaceRoot is not this session's workspace folder; ${OUTSIDE_WORKSPACE}`);
  }
  return root;
}

async function uploadPaths(root: string, { paths }: ActionArguments): Promise<readonly string[]> {
  if (!Array.isArray(paths) || paths.length === 0 || paths.length > MOST_FILES) {
    throw badRequest(`paths must list 1 to ${MOST_FILES} files`);
  }
  const files: string[] = [];
  for (const path of paths) {
    if (!isAbsolutePath(path)) throw badRequest('each path must be an absolute file path');
    const name = basename(path);
    const file = await realPathOf(path);
    if (file === undefined) throw badRequest(`${name} is not an existing file`);
    if (!isWithin(root, file)) {
      throw badRequest(`${name} is outside the workspace folder; ${OUTSIDE_WORKSPACE}`);
    }
    if (!(await stat(file)).isFile()) throw badRequest(`${name} is not an existing file`);
    files.push(file);
  }
  return files;
}

function isAbsolutePath(value: unknown): value is string {
  return isText(value) && value.length <= LONGEST_PATH && isAbsolute(value);
}
