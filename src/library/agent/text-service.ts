import { isOneOf } from '../../common/records.ts';
import { sha256Of } from '../../common/sha256.ts';
import type {
  DirectUploadOptions,
  DirectUploads,
  MyFilesFetch,
  MyFilesService,
} from '../contracts.ts';
import type { MyFileNode, MyFilesReadResult, UploadFailure } from '../records.ts';
import type { AgentCall } from './scope.ts';
import { decodeEditableText, isEditableLibraryTextName, MAX_MY_FILES_EDIT_BYTES } from './text.ts';

/**
 * Failures that concern local files. Texts of the agent come from memory, so these become "failed".
 */
const LOCAL_FILE_FAILURES = [
  'read-failed',
  'changed',
  'not-a-file',
  'not-indexed',
  'too-many-files',
] as const;

type TextFailure =
  | Exclude<MyFilesReadResult['kind'], 'ok'>
  | Exclude<UploadFailure, (typeof LOCAL_FILE_FAILURES)[number]>
  | 'unsupported'
  | 'not-text';

export type TextResult<Value> = ({ readonly kind: 'ok' } & Value) | { readonly kind: TextFailure };
export type SaveTextResult = TextResult<{ readonly value: MyFileNode }>;
type FindTextResult = TextResult<{ readonly node: MyFileNode }>;

/**
 * Creates operations on text files in the cloud. If the agent's request is no longer current, the result
 * is "signed-out", even if a file was saved.
 */
export function createMyFilesTextService(options: {
  readonly service: Pick<MyFilesService, 'list' | 'acceptFile'>;
  readonly fetch: Pick<MyFilesFetch, 'read'>;
  readonly uploads: Pick<DirectUploads, 'uploadBytes'>;
}) {
  const { service, fetch, uploads } = options;

  async function find(id: string, call: AgentCall): Promise<FindTextResult> {
    if (!call.isCurrent()) return { kind: 'signed-out' };
    const listed = await service.list();
    if (!call.isCurrent()) return { kind: 'signed-out' };
    if (listed.kind !== 'live') return { kind: listed.kind };
    const node = listed.listing.nodes.find((one) => one.id === id && one.kind === 'file');
    if (!node) return { kind: 'not-found' };
    return isEditableLibraryTextName(node.name) ? { kind: 'ok', node } : { kind: 'unsupported' };
  }

  async function upload(
    text: string,
    parentId: string | null,
    uploadOptions: DirectUploadOptions & { readonly name: string },
    call: AgentCall,
  ): Promise<SaveTextResult> {
    if (!call.isCurrent()) return { kind: 'signed-out' };
    const result = await uploads.uploadBytes(
      Buffer.from(text),
      parentId,
      uploadOptions,
      call.signal,
    );
    if (result.kind === 'failed') {
      const { failure } = result;
      return { kind: isOneOf(LOCAL_FILE_FAILURES, failure) ? 'failed' : failure };
    }
    if (!call.isCurrent()) return { kind: 'signed-out' };
    if (result.kind === 'uploaded') {
      service.acceptFile(result.node);
      return { kind: 'ok', value: result.node };
    }
    // The server already has this content, perhaps in another file.
    const { existing } = result;
    const { replace } = uploadOptions;
    if (replace && existing?.id !== replace.id) return { kind: 'replace-conflict' };
    return existing ? { kind: 'ok', value: existing } : { kind: 'failed' };
  }

  return Object.freeze({
    async read(
      id: string,
      call: AgentCall,
    ): Promise<TextResult<{ readonly text: string; readonly sha256: string }>> {
      const found = await find(id, call);
      if (found.kind !== 'ok') return found;
      const content = await fetch.read(id, MAX_MY_FILES_EDIT_BYTES, 'whole');
      if (!call.isCurrent()) return { kind: 'signed-out' };
      if (content.kind !== 'ok') return { kind: content.kind };
      const text = decodeEditableText(content.bytes);
      return text === undefined
        ? { kind: 'not-text' }
        : { kind: 'ok', text, sha256: sha256Of(content.bytes) };
    },

    /** Replaces a file's text, if it still has the version that the agent has read. */
    async save(id: string, sha256: string, text: string, call: AgentCall): Promise<SaveTextResult> {
      const found = await find(id, call);
      if (found.kind !== 'ok') return found;
      const { name, parentId, sha256: present } = found.node;
      if (present !== sha256) return { kind: 'replace-conflict' };
      return upload(text, parentId, { name, replace: { id, sha256 } }, call);
    },

    /** Creates a file in the root folder. */
    create: (name: string, text: string, call: AgentCall) => upload(text, null, { name }, call),
  });
}

export type MyFilesTextService = ReturnType<typeof createMyFilesTextService>;
