import { resolve } from 'node:path';
import { isText } from '../../common/records.ts';
import { MyFilesFileError } from './file-error.ts';

const MAX_NAME_LENGTH = 255;
const MAX_PATH_LENGTH = 32_767;
/** Names that Windows does not allow, or uses for devices, whatever their extension. */
const INVALID_ON_WINDOWS = /[<>:"|?*]|[. ]$|^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Returns the name if a local file can have it. Throws otherwise. */
export function localFileName(value: unknown): string {
  if (isFileName(value) && !(process.platform === 'win32' && INVALID_ON_WINDOWS.test(value))) {
    return value;
  }
  throw new MyFilesFileError('invalid-name');
}

/** Resolves a path from the agent, which may be relative to the workspace. */
export function absoluteFilePath(value: unknown, workspace: string): string {
  if (!isPrintable(value, MAX_PATH_LENGTH)) throw new MyFilesFileError('invalid-path');
  return resolve(workspace, value);
}

/** Returns whether a file can have this name, at least in the cloud. */
export function isFileName(value: unknown): value is string {
  return isPrintable(value, MAX_NAME_LENGTH) && !/[/\\\u007f]|^\.\.?$/.test(value);
}

/** Returns whether the value is a non-empty text without control characters. */
function isPrintable(value: unknown, maxLength: number): value is string {
  return isText(value) && value !== '' && value.length <= maxLength && !/[^ -\uffff]/.test(value);
}
