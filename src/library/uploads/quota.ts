import { maxFileBytesOf } from '../limits.ts';
import type { MyFilesUsage, UploadEntryView } from '../records.ts';
import type { UploadOutcome } from './upload-responses.ts';

type Refusal = Extract<UploadOutcome, { readonly kind: 'failed' }>;
type Limits = Pick<UploadEntryView, 'remainingBytes' | 'usedBytes' | 'quotaBytes' | 'maxFileBytes'>;

/** Size limits of a file space: the server's latest figures, plus the uploads since then. */
export interface Quota {
  maxFileBytes(): number;
  update(usage: MyFilesUsage): void;
  addUsed(byteSize: number): void;
  reset(): void;
  /** Returns the limits to show for a failed upload. `reservedBytes` is the size of running uploads. */
  limitsOf(refusal: Refusal, reservedBytes: number): Limits;
}

export function createQuota(): Quota {
  let usage: MyFilesUsage | undefined;
  return {
    maxFileBytes: () => maxFileBytesOf(usage),
    update(latest) {
      usage = latest;
    },
    addUsed(byteSize) {
      if (usage) usage = { ...usage, usedBytes: usage.usedBytes + byteSize };
    },
    reset() {
      usage = undefined;
    },
    limitsOf({ failure, maxFileBytes: responseLimit }, reservedBytes) {
      if (failure === 'file-too-large')
        return { maxFileBytes: responseLimit || maxFileBytesOf(usage) };
      if (failure !== 'quota-exceeded' || !usage) return {};
      const { usedBytes, quotaBytes } = usage;
      const remainingBytes = Math.max(0, quotaBytes - usedBytes - reservedBytes);
      return { usedBytes, quotaBytes, remainingBytes };
    },
  };
}
