import { parseWebAddress } from '../../account/index.ts';
import { isFiniteNumber, isRecord, isText } from '../../common/records.ts';
import { isSha256 } from '../../common/sha256.ts';
import type { MyFilesCallAnswer } from '../contracts.ts';
import type { MyFileNode, MyFilesUsage, UploadChoiceCandidate, UploadFailure } from '../records.ts';
import { myFileNodeOf, myFilesUsageOf } from '../spaces/parse-listing.ts';

/** What one upload came to. */
export type UploadOutcome =
  /** The file is saved, whether or not the server's record of it can be read. */
  | { readonly kind: 'done'; readonly node: MyFileNode | null }
  /** The server has that very file. */
  | { readonly kind: 'skipped'; readonly existing: MyFileNode | null }
  | {
      readonly kind: 'awaiting-choice';
      readonly candidates: readonly UploadChoiceCandidate[];
      /** Of the content that the question is about. */
      readonly sha256: string;
    }
  | {
      readonly kind: 'failed';
      readonly failure: UploadFailure;
      /** With "quota-exceeded", when the server told it. */
      readonly usage?: MyFilesUsage | undefined;
      /** With "file-too-large", when the server told it. */
      readonly maxFileBytes?: number | undefined;
    }
  /** It was called off, or somebody else is signed in. */
  | { readonly kind: 'unwanted' };

/** An address in the object storage that takes one file. */
export interface PresignedUpload {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** In milliseconds since 1970; nothing when the server does not tell it. */
  readonly expiresAt: number | undefined;
}

/** A file that is begun and not complete. */
export function myFileNodeOfPending(value: unknown): MyFileNode | undefined {
  return isRecord(value) ? myFileNodeOf({ ...value, status: 'active' }) : undefined;
}

/** Nothing for an address that would not take these bytes in one PUT. */
export function presignedOf(
  value: unknown,
  byteSize: number,
  appOrigin: string,
): PresignedUpload | undefined {
  if (!isRecord(value)) return undefined;
  const { url, method = 'PUT', headers, expiresAt } = value;
  const address = parseWebAddress(url, appOrigin);
  if (!address || method !== 'PUT' || !isTextRecord(headers)) return undefined;
  const named = new Map(
    Object.entries(headers).map(([name, text]) => [name.toLowerCase(), text] as const),
  );
  const length = String(byteSize);
  if (!named.get('content-type') || (named.get('content-length') ?? length) !== length) {
    return undefined;
  }
  const expiry = isText(expiresAt) ? Date.parse(expiresAt) : Number.NaN;
  return { url: address.href, headers, expiresAt: Number.isNaN(expiry) ? undefined : expiry };
}

function isTextRecord(value: unknown): value is Readonly<Record<string, string>> {
  return isRecord(value) && Object.values(value).every(isText);
}

/** The files that an upload may update. What cannot be read is passed over. */
export function candidatesOf(value: unknown): readonly UploadChoiceCandidate[] {
  return Array.isArray(value) ? value.flatMap(candidateOf) : [];
}

function candidateOf(value: unknown): readonly UploadChoiceCandidate[] {
  if (!isRecord(value)) return [];
  const { id, name, sha256, state, deletedAt } = value;
  if (!isText(id) || !isText(name) || !isSha256(sha256)) return [];
  const deletion = isText(deletedAt) && { deletedAt };
  const isKnown = state === 'active' || (state === 'deleted' && deletion);
  return isKnown ? [{ id, name, sha256, state, ...deletion }] : [];
}

/** What a refusal to begin or to complete an upload means. */
export function outcomeOfRefusal(
  answer: Exclude<MyFilesCallAnswer, { readonly kind: 'ok' }>,
): UploadOutcome {
  const { kind, body } = answer;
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
