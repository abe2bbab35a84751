import { describeError, errorCode } from '../../common/errors.ts';
import type { FileContent } from '../../common/files.ts';
import type { LibraryFailureReason } from '../records.ts';

const REASON_OF_CODE: ReadonlyMap<string, LibraryFailureReason> = new Map([
  ['ENOENT', 'missing'],
  ['ENOTDIR', 'missing'],
  ['EBUSY', 'busy'],
  ['ETXTBSY', 'busy'],
  ['EACCES', 'permission'],
  ['EPERM', 'permission'],
]);

/** Messages of the operating systems' tools, which have no error codes. The first match counts. */
const REASON_OF_MESSAGE: readonly (readonly [words: RegExp, reason: LibraryFailureReason])[] = [
  [/being used by another process|in use|sharing violation|busy/i, 'busy'],
  [/permission|access is denied|not permitted/i, 'permission'],
  [/no such file|cannot find|does not exist|doesn.t exist|couldn.t be found/i, 'missing'],
];

/** Returns the reason for an error or an error message. */
export function libraryFailureReasonOf(error: unknown): LibraryFailureReason {
  const known = REASON_OF_CODE.get(errorCode(error) ?? '');
  const words = describeError(error);
  return known ?? REASON_OF_MESSAGE.find(([pattern]) => pattern.test(words))?.[1] ?? 'failed';
}

/** Returns why a file could not be read. */
export function readFailureOf(content: Exclude<FileContent, { readonly kind: 'read' }>): {
  readonly reason: LibraryFailureReason;
  readonly message?: string;
} {
  switch (content.kind) {
    case 'too-large':
      return { reason: 'too-large' };
    case 'not-a-file':
      return { reason: 'failed', message: 'not a regular file' };
    case 'changed':
      return { reason: 'failed', message: 'the file changed while it was read' };
    case 'failed': {
      const reason = libraryFailureReasonOf(content.error);
      return reason === 'failed' ? { reason, message: describeError(content.error) } : { reason };
    }
  }
}
