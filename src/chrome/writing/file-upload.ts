import { stat } from 'node:fs/promises';
import { basename, isAbsolute, resolve } from 'node:path';
import { describeError } from '../../common/errors.ts';
import { isWithin } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import {
  badRequest,
  chooseFiles,
  realPathOf,
  refOf,
  resolveElement,
} from '../../page-automation/index.ts';
import type { ChromeWrite } from '../tabs/chrome-tab.ts';
import { ChromeToolError } from '../tool-error.ts';
import { createCallConsent } from './write-gate.ts';
import { type ChromeWriterServices, toDisplayInput, toWriteResult } from './writer-services.ts';

const MAX_UPLOAD_FILES = 20;
const LONGEST_PATH = 4096;

/** Puts files of the conversation's own folder into a file field. */
export function createFileUpload({
  host,
  authorize,
  operations,
}: ChromeWriterServices): ChromeWrite {
  return async (tab, caller, values, signal) => {
    const find = () => workspaceUploadFiles(caller.workspace, values.paths);
    const files = await find();
    const wanted = refOf(tab, values);
    const names = files.map((file) => basename(file));
    const write = { host, tab, signal, caller, consent: createCallConsent(values) };
    const target = await authorize(write, {
      action: 'file_upload',
      element: wanted,
      input: toDisplayInput(names.join(', ')),
    });
    // What was a file when the person was asked may be a link out of the folder by now.
    if ((await find()).join('\0') !== files.join('\0')) {
      throw badRequest('the files changed before they could be uploaded, so nothing was uploaded.');
    }
    operations.aim(caller.sessionId, target ? { name: target.name } : {});
    const element = target?.element ?? (await resolveElement(write, wanted));
    try {
      await chooseFiles(write, element, files);
    } catch (error) {
      throw /not allowed/i.test(describeError(error)) ? filesSwitchedOff() : error;
    }
    const list = names.map((name) => JSON.stringify(name)).join(', ');
    return toWriteResult(
      tab,
      `Selected ${list} in the file field (the page may still need a submit)`,
    );
  };
}

/** The real paths of files in the folder. Rejects with the first that is none, or lies elsewhere. */
export async function workspaceUploadFiles(
  workspace: string | undefined,
  paths: unknown,
): Promise<readonly string[]> {
  if (workspace === undefined || !isAbsolute(workspace)) {
    throw outsideWorkspace(
      'this session has no workspace folder, so no file can be uploaded. Tell the user.',
    );
  }
  if (!Array.isArray(paths) || paths.length === 0 || paths.length > MAX_UPLOAD_FILES) {
    throw badRequest(`paths must list 1 to ${MAX_UPLOAD_FILES} files`);
  }
  const root = await realPathOf(workspace);
  if (root === undefined || !(await isKind(root, 'isDirectory'))) {
    throw outsideWorkspace(
      "this session's workspace folder cannot be read, so no file can be uploaded. Tell the user.",
    );
  }
  const files: string[] = [];
  for (const path of paths) {
    if (!isText(path) || path === '' || path.length > LONGEST_PATH) {
      throw badRequest('each path must be a file path');
    }
    const name = basename(path);
    const wanted = resolve(workspace, path);
    const real = await realPathOf(wanted);
    const isInside =
      real === undefined ? isWithin(resolve(workspace), wanted) : isWithin(root, real);
    if (!isInside || real === root) {
      throw outsideWorkspace(
        `${name} is outside this session's workspace folder. Only files inside the workspace can be uploaded; nothing was uploaded. Copy the file into the workspace first, or ask the user.`,
      );
    }
    if (real === undefined) {
      throw badRequest(`${name} does not exist in the workspace; nothing was uploaded.`);
    }
    if (!(await isKind(real, 'isFile'))) {
      throw badRequest(`${name} is not a file; nothing was uploaded.`);
    }
    files.push(real);
  }
  return files;
}

async function isKind(path: string, kind: 'isFile' | 'isDirectory'): Promise<boolean> {
  return stat(path).then(
    (found) => found[kind](),
    () => false,
  );
}

const outsideWorkspace = (message: string) => new ChromeToolError('outside-workspace', message);

function filesSwitchedOff(): ChromeToolError {
  return new ChromeToolError(
    'file-access-off',
    'Chrome does not let the Orvane AI extension hand over files, so nothing was uploaded. Ask the user to open chrome://extensions, choose Details of the Orvane AI extension and switch on "Allow access to file URLs" (允许访问文件网址), then try again.',
  );
}
