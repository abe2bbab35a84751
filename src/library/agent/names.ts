import { resolve } from 'node:path';
import { isText } from '../../common/records.ts';
import { MyFilesFileError } from './file-error.ts';

const MAX_NAME_LENGTH = 255;
const MAX_PATH_LENGTH = 32_767;
/** Windows takes some names for devices, whatever their ending, and others not at all. */
const NO_NAME_ON_WINDOWS = /[<>:"|?*]|[. ]$|^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** A name that a file of this computer can have. */
export function localFileName(value: unknown): string {
  if (isFileName(value) && !(process.platform === 'win32' && NO_NAME_ON_WINDOWS.test(value))) {
    return value;
  }
  throw new MyFilesFileError('invalid-name');
}

/** The agent names files by their place in its workspace, or by their whole path. */
export function absoluteFilePath(value: unknown, workspace: string): string {
  if (!isPrintable(value, MAX_PATH_LENGTH)) throw new MyFilesFileError('invalid-path');
  return resolve(workspace, value);
}

/** Wherever the file is to be. */
export function isFileName(value: unknown): value is string {
  return isPrintable(value, MAX_NAME_LENGTH) && !/[/\\\u007f]|^\.\.?$/.test(value);
}

/** Some text without control characters: they all come before the blank. */
function isPrintable(value: unknown, longest: number): value is string {
  return isText(value) && value !== '' && value.length <= longest && !/[^ -\uffff]/.test(value);
}
