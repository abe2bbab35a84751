import { maxFileBytesOf } from '../limits.ts';
import type { MyFilesUsage, UploadEntryView } from '../records.ts';
import type { UploadOutcome } from './upload-responses.ts';

type Refusal = Extract<UploadOutcome, { readonly kind: 'failed' }>;
type Limits = Pick<UploadEntryView, 'remainingBytes' | 'usedBytes' | 'quotaBytes' | 'maxFileBytes'>;

/** What the space still takes, as far as the server has told it and uploads have changed it since. */
export interface Quota {
  maxFileBytes(): number;
  note(usage: MyFilesUsage): void;
  grow(byteSize: number): void;
  forget(): void;
  /** What a person is told of the limit that an upload has met, beside others that are under way. */
  limitsOf(refusal: Refusal, reservedBytes: number): Limits;
}

export function createQuota(): Quota {
  let usage: MyFilesUsage | undefined;
  return {
    maxFileBytes: () => maxFileBytesOf(usage),
    note(latest) {
      usage = latest;
    },
    grow(byteSize) {
      if (usage) usage = { ...usage, usedBytes: usage.usedBytes + byteSize };
    },
    forget() {
      usage = undefined;
    },
    limitsOf({ failure, maxFileBytes: told }, reservedBytes) {
      if (failure === 'file-too-large') return { maxFileBytes: told || maxFileBytesOf(usage) };
      if (failure !== 'quota-exceeded' || !usage) return {};
      const { usedBytes, quotaBytes } = usage;
      const remainingBytes = Math.max(0, quotaBytes - usedBytes - reservedBytes);
      return { usedBytes, quotaBytes, remainingBytes };
    },
  };
}
