import { basename } from 'node:path';
import { describeError } from '../../common/errors.ts';
import {
  badRequest,
  chooseFiles,
  clickElement,
  elementBox,
  type OpenFileDialog,
  refOf,
  resolveElement,
  type UploadErrors,
  workspaceUploadFiles,
} from '../../page-automation/index.ts';
import type { ChromeWrite } from '../tabs/chrome-tab.ts';
import { ChromeToolError } from '../tool-error.ts';
import { middleOf } from './mouse.ts';
import { createCallConsent } from './write-gate.ts';
import {
  type ChromeWriterServices,
  runPageInput,
  toDisplayInput,
  toWriteResult,
} from './writer-services.ts';

const outsideWorkspace = (message: string) => new ChromeToolError('outside-workspace', message);
export const UPLOAD_ERRORS: UploadErrors = {
  noWorkspace: () =>
    outsideWorkspace(
      'this session has no workspace folder, so no file can be uploaded. Tell the user.',
    ),
  unreadableWorkspace: () =>
    outsideWorkspace(
      "this session's workspace folder cannot be read, so no file can be uploaded. Tell the user.",
    ),
  invalidPath: () => badRequest('each path must be a file path'),
  outside: (name) =>
    outsideWorkspace(
      `${name} is outside this session's workspace folder. Only files inside the workspace can be uploaded; nothing was uploaded. Copy the file into the workspace first, or ask the user.`,
    ),
  missing: (name) => badRequest(`${name} does not exist in the workspace; nothing was uploaded.`),
  notFile: (name) => badRequest(`${name} is not a file; nothing was uploaded.`),
};

/** Creates the tool that uploads files from the session's workspace. */
export function createFileUpload({
  host,
  authorize,
  operations,
}: ChromeWriterServices): ChromeWrite {
  return async (tab, caller, values, signal) => {
    const find = () => workspaceUploadFiles(caller.workspace, values.paths, UPLOAD_ERRORS);
    const files = await find();
    const wanted = refOf(tab, values);
    const names = files.map((file) => basename(file));
    const write = { host, tab, signal, caller, consent: createCallConsent(values) };
    const target = await authorize(write, {
      action: 'file_upload',
      element: wanted,
      input: toDisplayInput(names.join(', ')),
    });
    // Before the user answers, a file can become a link that leads out of the folder.
    const assertUnchanged = async () => {
      if ((await find()).join('\0') === files.join('\0')) return;
      throw badRequest(
        'the files changed before they could be uploaded, so nothing was uploaded. Check the paths, then try again.',
      );
    };
    await assertUnchanged();
    operations.aim(caller.sessionId, target ? { name: target.name } : {});
    const element = target?.element ?? (await resolveElement(write, wanted));
    const openDialog: OpenFileDialog = async (withoutSubmitting) => {
      const judged = await authorize(write, { action: 'click', element: wanted });
      await assertUnchanged();
      const button = judged?.element ?? element;
      const click = async () => {
        const middle = middleOf(await elementBox(write, button));
        await withoutSubmitting(() =>
          clickElement(write, button, middle, { button: 'left', count: 1 }),
        );
      };
      return runPageInput(write, click, { willAnswer: true });
    };
    let note: string | undefined;
    try {
      note = await chooseFiles(write, element, files, openDialog);
    } catch (error) {
      throw /not allowed/i.test(describeError(error)) ? filesSwitchedOff() : error;
    }
    const list = names.map((name) => JSON.stringify(name)).join(', ');
    return toWriteResult(
      tab,
      `Selected ${list} in the file field (the page may still need a submit)${note === undefined ? '' : `. ${note}`}`,
    );
  };
}

function filesSwitchedOff(): ChromeToolError {
  return new ChromeToolError(
    'file-access-off',
    'Chrome does not allow the Orvane AI extension to upload files, so nothing was uploaded. Ask the user to open chrome://extensions, click Details on the Orvane AI extension and turn on "Allow access to file URLs" (允许访问文件网址). Then try again.',
  );
}
