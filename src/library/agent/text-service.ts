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

/** These happen to files of this computer, and say nothing to whoever saves a text. */
const OF_LOCAL_FILES = [
  'read-failed',
  'changed',
  'not-a-file',
  'not-indexed',
  'too-many-files',
] as const;

type TextFailure =
  | Exclude<MyFilesReadResult['kind'], 'ok'>
  | Exclude<UploadFailure, (typeof OF_LOCAL_FILES)[number]>
  | 'unsupported'
  | 'not-text';

export type TextAnswer<Value> = ({ readonly kind: 'ok' } & Value) | { readonly kind: TextFailure };
export type SavedText = TextAnswer<{ readonly value: MyFileNode }>;
type Found = TextAnswer<{ readonly node: MyFileNode }>;

/**
 * The text files of a space as the server has them, for one request of the agent. When that does not
 * count any more, the answer is "signed-out", whatever was done.
 */
export function createMyFilesTextService(options: {
  readonly service: Pick<MyFilesService, 'list' | 'acceptFile'>;
  readonly fetch: Pick<MyFilesFetch, 'read'>;
  readonly uploads: Pick<DirectUploads, 'uploadBytes'>;
}) {
  const { service, fetch, uploads } = options;

  async function find(id: string, call: AgentCall): Promise<Found> {
    if (!call.isCurrent()) return { kind: 'signed-out' };
    const answer = await service.list();
    if (!call.isCurrent()) return { kind: 'signed-out' };
    if (answer.kind !== 'live') return { kind: answer.kind };
    const node = answer.listing.nodes.find((one) => one.id === id && one.kind === 'file');
    if (!node) return { kind: 'not-found' };
    return isEditableLibraryTextName(node.name) ? { kind: 'ok', node } : { kind: 'unsupported' };
  }

  async function upload(
    text: string,
    parentId: string | null,
    wishes: DirectUploadOptions & { readonly name: string },
    call: AgentCall,
  ): Promise<SavedText> {
    if (!call.isCurrent()) return { kind: 'signed-out' };
    const result = await uploads.uploadBytes(Buffer.from(text), parentId, wishes, call.signal);
    if (result.kind === 'failed') {
      const { failure } = result;
      return { kind: isOneOf(OF_LOCAL_FILES, failure) ? 'failed' : failure };
    }
    if (!call.isCurrent()) return { kind: 'signed-out' };
    if (result.kind === 'uploaded') {
      service.acceptFile(result.node);
      return { kind: 'ok', value: result.node };
    }
    // The server has this very content already, maybe in another file.
    const { existing } = result;
    const { replace } = wishes;
    if (replace && existing?.id !== replace.id) return { kind: 'replace-conflict' };
    return existing ? { kind: 'ok', value: existing } : { kind: 'failed' };
  }

  return Object.freeze({
    async read(
      id: string,
      call: AgentCall,
    ): Promise<TextAnswer<{ readonly text: string; readonly sha256: string }>> {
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

    /** All of a file anew, as long as it has the version that the agent knows. */
    async save(id: string, sha256: string, text: string, call: AgentCall): Promise<SavedText> {
      const found = await find(id, call);
      if (found.kind !== 'ok') return found;
      const { name, parentId, sha256: present } = found.node;
      if (present !== sha256) return { kind: 'replace-conflict' };
      return upload(text, parentId, { name, replace: { id, sha256 } }, call);
    },

    /** At the root. */
    create: (name: string, text: string, call: AgentCall) => upload(text, null, { name }, call),
  });
}

export type MyFilesTextService = ReturnType<typeof createMyFilesTextService>;
