import { isCount, isOneOf, isRecord, isText } from '../../common/records.ts';
import { isSha256 } from '../../common/sha256.ts';
import type { FindRequest } from './find-by-path.ts';
import type { TextEdit } from './text.ts';

const MAX_ID_LENGTH = 512;
const MAX_QUERY_LENGTH = 255;
const MAX_EDITS = 20;
const MAX_UPLOADS = 200;

/** A request of the agent. Names, tokens and paths are checked where they are used. */
export type MyFilesAiRequest =
  ({ readonly action: 'find' } & FindRequest) | TextRequest | FileRequest;

export type TextRequest =
  | { readonly action: 'read'; readonly id: string }
  | {
      readonly action: 'update';
      readonly id: string;
      readonly sha256: string;
      readonly change: string | readonly TextEdit[];
      /** Undefined if the agent wants no copies in its workspace. */
      readonly workspace: unknown;
    }
  | {
      readonly action: 'create';
      readonly name: unknown;
      readonly text: string;
      readonly workspace: unknown;
    };

export type FileRequest = { readonly workspace: unknown } & (
  | { readonly action: 'prepare_local'; readonly path: unknown }
  | { readonly action: 'download'; readonly id: string }
  | {
      readonly action: 'replace';
      readonly id: string;
      readonly sha256: string;
      readonly path: unknown;
    }
  | UploadRequest
  | { readonly action: 'write_local'; readonly saveToken: unknown; readonly localToken: unknown }
);

export interface UploadRequest {
  readonly action: 'upload';
  readonly paths: readonly string[];
  readonly parentId: string | null;
  readonly nameConflict: 'ask' | 'new';
}

type Fields = Readonly<Record<string, unknown>>;

/** Result for the agent, sent as JSON. */
export type MyFilesAiResult = Fields & { readonly kind: string };

export function parseRequest(fields: Fields): MyFilesAiRequest | undefined {
  const { action, id, sha256, text, path, workspace } = fields;
  switch (action) {
    case 'find':
      return parseFind(fields);
    case 'read':
      return isId(id) ? { action, id } : undefined;
    case 'update': {
      const change = parseChange(fields);
      if (!isId(id) || !isSha256(sha256) || change === undefined) return undefined;
      return { action, id, sha256, change, workspace };
    }
    case 'create':
      return isText(text) ? { action, name: fields.name, text, workspace } : undefined;
    case 'prepare_local':
      return { action, path, workspace };
    case 'download':
      return isId(id) ? { action, id, workspace } : undefined;
    case 'replace':
      return isId(id) && isSha256(sha256) ? { action, id, sha256, path, workspace } : undefined;
    case 'upload': {
      const upload = parseUpload(fields);
      return upload && { ...upload, workspace };
    }
    case 'write_local': {
      const { saveToken, localToken } = fields;
      return { action, saveToken, localToken, workspace };
    }
    default:
      return undefined;
  }
}

function parseFind({ query = '', kind = 'file', offset }: Fields): MyFilesAiRequest | undefined {
  const start = offset ?? 0;
  if (!isText(query) || query.length > MAX_QUERY_LENGTH) return undefined;
  if (!isOneOf(['file', 'folder'], kind) || !isCount(start)) return undefined;
  return { action: 'find', query, kind, offset: start };
}

/** Parses either a whole new text, or edits of the existing one. */
function parseChange({ text, edits }: Fields): string | readonly TextEdit[] | undefined {
  if (edits === undefined) return isText(text) ? text : undefined;
  if (isText(text) || !Array.isArray(edits)) return undefined;
  const isFew = edits.length >= 1 && edits.length <= MAX_EDITS;
  return isFew && edits.every(isEdit) ? edits : undefined;
}

function parseUpload(fields: Fields): UploadRequest | undefined {
  const { paths, parentId = null, nameConflict = 'ask' } = fields;
  if (!Array.isArray(paths) || paths.length < 1 || paths.length > MAX_UPLOADS) return undefined;
  if (!paths.every(isText) || !(parentId === null || isId(parentId))) return undefined;
  if (!isOneOf(['ask', 'new'], nameConflict)) return undefined;
  return { action: 'upload', paths, parentId, nameConflict };
}

function isId(value: unknown): value is string {
  return isText(value) && value.trim() !== '' && value.length <= MAX_ID_LENGTH;
}

function isEdit(value: unknown): value is TextEdit {
  return isRecord(value) && isText(value.oldText) && value.oldText !== '' && isText(value.newText);
}
