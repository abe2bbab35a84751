import { isFiniteNumber, isRecord, nonEmptyText } from '../../common/records.ts';
import type { MyFileNode, MyFilesListing, MyFilesUsage } from '../records.ts';

/** Parses a file or folder. Returns undefined if it is invalid, deleted, or not completely uploaded. */
export function myFileNodeOf(value: unknown): MyFileNode | undefined {
  if (!isRecord(value)) return undefined;
  const { kind, status = 'active' } = value;
  const id = nonEmptyText(value.id);
  const name = nonEmptyText(value.name);
  const createdAt = nonEmptyText(value.createdAt);
  // Only null means the root.
  const parentId = value.parentId === null ? null : nonEmptyText(value.parentId);
  if (!id || !name || !createdAt || parentId === undefined || status !== 'active') return undefined;
  if (kind !== 'file' && kind !== 'folder') return undefined;
  const isFile = kind === 'file';
  return {
    id,
    kind,
    parentId,
    name,
    byteSize: isFile && isSize(value.byteSize) ? value.byteSize : null,
    mimeType: (isFile && nonEmptyText(value.mimeType)) || null,
    sha256: (isFile && nonEmptyText(value.sha256)) || null,
    createdAt,
    updatedAt: nonEmptyText(value.updatedAt) ?? createdAt,
  };
}

export function myFilesUsageOf(value: unknown): MyFilesUsage | undefined {
  if (!isRecord(value)) return undefined;
  const { usedBytes, quotaBytes, maxFileBytes } = value;
  return isSize(usedBytes) && isSize(quotaBytes) && isSize(maxFileBytes)
    ? { usedBytes, quotaBytes, maxFileBytes }
    : undefined;
}

/** Parses a listing. Leaves out invalid nodes. */
export function myFilesListingOf(value: unknown): MyFilesListing | undefined {
  if (!isRecord(value) || !Array.isArray(value.nodes)) return undefined;
  const usage = myFilesUsageOf(value.usage);
  if (!usage) return undefined;
  const nodes = value.nodes.map(myFileNodeOf).filter((node) => node !== undefined);
  const { canWrite } = value;
  return { nodes, usage, ...(typeof canWrite === 'boolean' && { canWrite }) };
}

function isSize(value: unknown): value is number {
  return isFiniteNumber(value) && value >= 0;
}
