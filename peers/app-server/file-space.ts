import { createHash, randomUUID } from 'node:crypto';
import { extname } from 'node:path';
import type { StandInResponse } from '../common/stand-in.ts';

/**
 * A file or folder as the app receives it. The app also receives deleted ones, and leaves them out.
 */
export interface FileRecord {
  readonly id: string;
  readonly kind: 'file' | 'folder';
  readonly parentId: string | null;
  readonly name: string;
  readonly status: 'active' | 'pending' | 'deleted';
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly deletedAt?: string | undefined;
  readonly byteSize?: number;
  readonly mimeType?: string;
  readonly sha256?: string;
}

interface Upload {
  readonly record: FileRecord;
  /** The key of the content in the object storage. */
  readonly key: string;
  /** The file that this upload replaces. */
  readonly replaced: FileRecord | undefined;
}

export interface FileSpaceOptions {
  readonly storageOrigin: string;
  readonly addressLifetimeMs: () => number;
}

export type FileSpace = ReturnType<typeof createFileSpace>;
type Fields = Readonly<Record<string, unknown>>;

const MEBIBYTE = 1024 * 1024;
const LIMITS = { quotaBytes: 1024 * MEBIBYTE, maxFileBytes: 100 * MEBIBYTE };

/** Creates the cloud files of a user or of a workspace. */
export function createFileSpace({ storageOrigin, addressLifetimeMs }: FileSpaceOptions) {
  const records = new Map<string, FileRecord>();
  /** The storage keys of the contents, by file id. */
  const keys = new Map<string, string>();
  const uploads = new Map<string, Upload>();

  function keep(record: FileRecord): FileRecord {
    records.set(record.id, record);
    return record;
  }

  const active = () => [...records.values()].filter(({ status }) => status === 'active');
  const isFolder = (id: unknown): id is string | null =>
    id === null || active().some((record) => record.id === id && record.kind === 'folder');
  /** Returns everything with this name in the folder, including deleted files. */
  const named = (parentId: string | null, name: string) =>
    [...records.values()].filter(
      (record) => record.parentId === parentId && record.name.toLowerCase() === name.toLowerCase(),
    );
  const isTaken = (parentId: string | null, name: string, id?: string) =>
    named(parentId, name).some((record) => record.status === 'active' && record.id !== id);

  /** Returns the name, with a number if another file than `id` has it already. */
  function freeName(parentId: string | null, name: string, id?: string): string {
    const ending = extname(name);
    for (let number = 2, free = name; ; number += 1) {
      if (!isTaken(parentId, free, id)) return free;
      free = `${name.slice(0, name.length - ending.length)} (${number})${ending}`;
    }
  }

  const addressOf = (key: string, expiresAt: number) =>
    `${storageOrigin}/objects/${key}?expires=${expiresAt}`;

  function usage() {
    const usedBytes = active().reduce((sum, { byteSize = 0 }) => sum + byteSize, 0);
    return { ...LIMITS, usedBytes };
  }

  function open(record: FileRecord, replaced?: FileRecord): StandInResponse {
    const key = randomUUID();
    const expiresAt = Date.now() + addressLifetimeMs();
    uploads.set(record.id, { record, key, replaced });
    return {
      status: 201,
      body: {
        file: { ...record, status: 'pending' },
        upload: {
          url: addressOf(key, expiresAt),
          method: 'PUT',
          headers: {
            'content-type': record.mimeType ?? '',
            'content-length': String(record.byteSize),
          },
          expiresAt: new Date(expiresAt).toISOString(),
        },
        uploadChoiceProtocol: 1,
      },
    };
  }

  return {
    files: active,

    addFolder: (name: string, parentId: string | null = null) =>
      keep(newRecord('folder', parentId, name)),

    /**
     * Saves a file as a colleague with another app would do. Replaces a file with the same name.
     */
    async save(name: string, content: string | Uint8Array, parentId: string | null = null) {
      const bytes = Buffer.from(content);
      const key = randomUUID();
      const address = addressOf(key, Date.now() + 60_000);
      const { ok } = await fetch(address, { method: 'PUT', body: bytes });
      if (!ok) throw new Error(`The storage did not take ${name}.`);
      const known = named(parentId, name).find(({ status }) => status === 'active');
      const record = known ?? newRecord('file', parentId, name);
      keys.set(record.id, key);
      const sha256 = createHash('sha256').update(bytes).digest('hex');
      const mimeType = 'application/octet-stream';
      return keep({ ...record, byteSize: bytes.length, mimeType, sha256, updatedAt: now() });
    },

    list: () => ({ nodes: [...records.values()], usage: usage() }),

    createFolder({ parentId, name }: Fields): StandInResponse {
      if (!isFolder(parentId)) return errorResponse('parent_not_found');
      if (!isName(name)) return errorResponse('invalid_name');
      if (isTaken(parentId, name)) return errorResponse('name_conflict');
      return { status: 201, body: { folder: keep(newRecord('folder', parentId, name)) } };
    },

    update(id: string, fields: Fields): StandInResponse {
      const record = records.get(id);
      if (record?.status !== 'active') return errorResponse('not_found');
      const { name, parentId } = { ...record, ...fields };
      if (!isName(name)) return errorResponse('invalid_name');
      if (!isFolder(parentId)) return errorResponse('parent_not_found');
      for (let above = parentId; above; above = records.get(above)?.parentId ?? null) {
        if (above === id) return errorResponse('invalid_move');
      }
      if (isTaken(parentId, name, id)) return errorResponse('name_conflict');
      return { body: { node: keep({ ...record, name, parentId, updatedAt: now() }) } };
    },

    /**
     * Removes a folder with everything in it. An upload that replaces a file has that file's id, so
     * it is removed, too.
     */
    remove(id: string): StandInResponse {
      const wasPending = uploads.delete(id);
      const record = records.get(id);
      if (record?.status !== 'active')
        return wasPending ? { status: 204 } : errorResponse('not_found');
      const leaving = [record];
      for (const { id: folder } of leaving) {
        leaving.push(...active().filter(({ parentId }) => parentId === folder));
      }
      for (const gone of leaving) keep({ ...gone, status: 'deleted', deletedAt: now() });
      return { status: 204 };
    },

    beginUpload(fields: Fields): StandInResponse {
      const { parentId = null, name, sha256, nameConflictPolicy, replaceTargetId } = fields;
      const byteSize = Number(fields.byteSize);
      const content = { byteSize, sha256: String(sha256), mimeType: String(fields.mimeType) };
      if (byteSize > LIMITS.maxFileBytes) return errorResponse('file_too_large', LIMITS);
      if (usage().usedBytes + byteSize > LIMITS.quotaBytes) {
        return errorResponse('quota_exceeded', { usage: usage() });
      }

      if (replaceTargetId !== undefined) {
        const target = records.get(String(replaceTargetId));
        const isExpected =
          target?.sha256 === fields.replaceExpectedSha256 &&
          target?.deletedAt === fields.restoreExpectedDeletedAt;
        if (!target || !isExpected) return errorResponse('replace_conflict');
        if (target.status === 'active' && target.sha256 === sha256) {
          return errorResponse('duplicate_file', { existing: target });
        }
        return open({ ...target, ...content, status: 'active', deletedAt: undefined }, target);
      }

      if (!isFolder(parentId)) return errorResponse('parent_not_found');
      if (!isName(name)) return errorResponse('invalid_name');
      const files = named(parentId, name).filter(({ kind }) => kind === 'file');
      const present = files.filter(({ status }) => status === 'active');
      const existing = present.find((file) => file.sha256 === sha256);
      if (existing) return errorResponse('duplicate_file', { existing });
      if (nameConflictPolicy === 'ask' && files.length > 0) {
        const candidates = (present.length > 0 ? present : files).map(
          ({ status: state, ...file }) => ({ ...file, state }),
        );
        return errorResponse('upload_choice_required', { candidates });
      }
      return open({ ...newRecord('file', parentId, freeName(parentId, name)), ...content });
    },

    /** A repeated request gets the same response, because the first one may have been lost. */
    async completeUpload(id: string): Promise<StandInResponse> {
      const upload = uploads.get(id);
      if (!upload) {
        const file = records.get(id);
        return file?.status === 'active' ? { body: { file } } : errorResponse('not_found');
      }
      const { record, key, replaced } = upload;
      const stored = await fetch(addressOf(key, Date.now()), { method: 'HEAD' }).catch(() => null);
      if (!stored || stored.status >= 500) return errorResponse('storage_unavailable');
      if (stored.headers.get('etag') !== record.sha256) return errorResponse('upload_incomplete');
      if (replaced && records.get(id) !== replaced) return errorResponse('replace_conflict');
      uploads.delete(id);
      keys.set(id, key);
      // Another file may have taken the name since the upload began.
      const name = freeName(record.parentId, record.name, id);
      return { body: { file: keep({ ...record, name, updatedAt: now() }) } };
    },

    download(id: string): StandInResponse {
      const key = keys.get(id);
      if (key === undefined || records.get(id)?.status !== 'active')
        return errorResponse('not_found');
      return { body: { url: addressOf(key, Date.now() + addressLifetimeMs()) } };
    },
  };
}

function newRecord(kind: FileRecord['kind'], parentId: string | null, name: string): FileRecord {
  const createdAt = now();
  const status = 'active';
  return { id: randomUUID(), kind, parentId, name, status, createdAt, updatedAt: createdAt };
}

function now(): string {
  return new Date().toISOString();
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && /^[^/\\]{1,255}$/.test(value.trim());
}

const STATUSES: Readonly<Record<string, number>> = {
  not_found: 404,
  parent_not_found: 404,
  file_too_large: 413,
  storage_unavailable: 503,
};

export function errorResponse(error: string, details: Fields = {}): StandInResponse {
  return { status: STATUSES[error] ?? 409, body: { error, ...details } };
}
