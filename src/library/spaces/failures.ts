import { isText } from '../../common/records.ts';
import type { MyFilesFailureKind } from '../records.ts';

export type FailureOfCode = ReadonlyMap<string, MyFilesFailureKind>;

/** Meaning of the error codes in the server's responses. */
export const FAILURE_OF_CODE: FailureOfCode = new Map([
  ['my_files_unconfigured', 'unconfigured'],
  ['name_conflict', 'name-conflict'],
  ['invalid_move', 'invalid-move'],
  ['invalid_name', 'invalid-name'],
  ['not_found', 'not-found'],
  ['parent_not_found', 'parent-not-found'],
  ['quota_exceeded', 'quota-exceeded'],
  ['file_too_large', 'file-too-large'],
  ['storage_unavailable', 'storage-unavailable'],
  ['upload_incomplete', 'upload-incomplete'],
  ['duplicate_file', 'duplicate-file'],
  ['upload_choice_required', 'upload-choice-required'],
  ['replace_conflict', 'replace-conflict'],
]);

export const TEAM_SPACE_FAILURE_OF_CODE: FailureOfCode = new Map([
  ...FAILURE_OF_CODE,
  ['team_space_unconfigured', 'unconfigured'],
  ['team_space_forbidden', 'forbidden'],
]);

/** Meaning of HTTP statuses that does not depend on the error code. */
const FAILURE_OF_STATUS: ReadonlyMap<number, MyFilesFailureKind> = new Map([
  [401, 'signed-out'],
  [403, 'forbidden'],
  [428, 'profile-incomplete'],
]);

export function myFilesFailureOf(
  status: number,
  body: Readonly<Record<string, unknown>> | null,
  failureOfCode: FailureOfCode = FAILURE_OF_CODE,
): MyFilesFailureKind {
  const code = body?.error;
  return (
    FAILURE_OF_STATUS.get(status) ??
    (isText(code) ? failureOfCode.get(code) : undefined) ??
    'failed'
  );
}
