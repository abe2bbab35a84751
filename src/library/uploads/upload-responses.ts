import { parseWebAddress } from '../../account/index.ts';
import { isFiniteNumber, isRecord, isText } from '../../common/records.ts';
import { isSha256 } from '../../common/sha256.ts';
import type { MyFilesCallAnswer } from '../contracts.ts';
import type { MyFileNode, MyFilesUsage, UploadChoiceCandidate, UploadFailure } from '../records.ts';
import { myFileNodeOf, myFilesUsageOf } from '../spaces/parse-listing.ts';

/** How an upload has ended. */
export type UploadOutcome =
  /** The file was saved. `node` is null if the server's response is invalid. */
  | { readonly kind: 'done'; readonly node: MyFileNode | null }
  /** The server already has a file with this content. */
  | { readonly kind: 'skipped'; readonly existing: MyFileNode | null }
  | {
      readonly kind: 'awaiting-choice';
      readonly candidates: readonly UploadChoiceCandidate[];
      /** Hash of the content that the user is asked about. */
      readonly sha256: string;
    }
  | {
      readonly kind: 'failed';
      readonly failure: UploadFailure;
      /** Only with "quota-exceeded", if the server sent it. */
      readonly usage?: MyFilesUsage | undefined;
      /** Only with "file-too-large", if the server sent it. */
      readonly maxFileBytes?: number | undefined;
    }
  /** The upload was cancelled, or the user has changed. */
  | { readonly kind: 'unwanted' };

/** Address of the storage server for one upload. */
export interface PresignedUpload {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** In milliseconds since 1970. Undefined if the server did not send it. */
  readonly expiresAt: number | undefined;
}

/** Parses the record of a file whose upload is not complete. */
export function myFileNodeOfPending(value: unknown): MyFileNode | undefined {
  return isRecord(value) ? myFileNodeOf({ ...value, status: 'active' }) : undefined;
}

/** Parses an upload address. Returns undefined if it is not for a PUT of this size. */
export function presignedOf(
  value: unknown,
  byteSize: number,
  appOrigin: string,
): PresignedUpload | undefined {
  if (!isRecord(value)) return undefined;
  const { url, method = 'PUT', headers, expiresAt } = value;
  const address = parseWebAddress(url, appOrigin);
  if (!address || method !== 'PUT' || !isTextRecord(headers)) return undefined;
  const headersByName = new Map(
    Object.entries(headers).map(([name, text]) => [name.toLowerCase(), text] as const),
  );
  const length = String(byteSize);
  if (
    !headersByName.get('content-type') ||
    (headersByName.get('content-length') ?? length) !== length
  ) {
    return undefined;
  }
  const expiry = isText(expiresAt) ? Date.parse(expiresAt) : Number.NaN;
  return { url: address.href, headers, expiresAt: Number.isNaN(expiry) ? undefined : expiry };
}

function isTextRecord(value: unknown): value is Readonly<Record<string, string>> {
  return isRecord(value) && Object.values(value).every(isText);
}

/** Parses the files that an upload can replace. Leaves out invalid ones. */
export function parseCandidates(value: unknown): readonly UploadChoiceCandidate[] {
  return Array.isArray(value) ? value.flatMap(parseCandidate) : [];
}

function parseCandidate(value: unknown): readonly UploadChoiceCandidate[] {
  if (!isRecord(value)) return [];
  const { id, name, sha256, state, deletedAt } = value;
  if (!isText(id) || !isText(name) || !isSha256(sha256)) return [];
  const deletion = isText(deletedAt) && { deletedAt };
  const isKnown = state === 'active' || (state === 'deleted' && deletion);
  return isKnown ? [{ id, name, sha256, state, ...deletion }] : [];
}

/** Returns the outcome for a failed request to begin or complete an upload. */
export function outcomeOfRefusal(
  response: Exclude<MyFilesCallAnswer, { readonly kind: 'ok' }>,
): UploadOutcome {
  const { kind, body } = response;
  if (kind === 'duplicate-file') {
    return { kind: 'skipped', existing: myFileNodeOf(body?.existing) ?? null };
  }
  if (kind === 'quota-exceeded') {
    return { kind: 'failed', failure: kind, usage: myFilesUsageOf(body?.usage) };
  }
  if (kind === 'file-too-large' && isFiniteNumber(body?.maxFileBytes)) {
    return { kind: 'failed', failure: kind, maxFileBytes: body.maxFileBytes };
  }
  return { kind: 'failed', failure: kind };
}
