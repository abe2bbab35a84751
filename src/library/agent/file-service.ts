import { join } from 'node:path';
import type { MyFileNode } from '../records.ts';
import { type CloudFilesOptions, createCloudFiles, nodeOf } from './cloud-files.ts';
import { addDetails, MyFilesFileError, mapFileError, myFilesFileFailure } from './file-error.ts';
import type { FileRequest, MyFilesAiResult } from './requests.ts';
import type { AgentCall } from './scope.ts';
import { isEditableLibraryTextName } from './text.ts';
import { type AgentContext, createTokenStore } from './token-store.ts';
import { uploadBatch } from './upload-batch.ts';
import {
  type AgentRequest,
  createMyFilesWorkspace,
  type LocalFile,
  type WorkingCopyPaths,
} from './workspace.ts';

/** A file that was saved in the cloud, with the path of its local copy. */
interface Receipt extends AgentContext, Pick<LocalFile, 'path' | 'sha256'> {
  readonly id: string;
}

type Request<Action extends FileRequest['action']> = Extract<
  FileRequest,
  { readonly action: Action }
>;

export type MyFilesFileService = ReturnType<typeof createMyFilesFileService>;

/** Creates the agent's actions that copy whole files between the cloud and the workspace. */
export function createMyFilesFileService(
  options: CloudFilesOptions & {
    /** Folder of all data of the app. */
    readonly userData: string;
  },
) {
  const { userData, log } = options;
  const library = join(userData, 'library');
  const files = createMyFilesWorkspace({
    readOnlyRoots: [join(library, 'team-space')],
    protectedWriteRoots: [library, join(userData, 'harness', 'attachments')],
  });
  const cloud = createCloudFiles(options);
  /** Does not refresh the assistants' copies after each file: the batch does it once. */
  const batchCloud = createCloudFiles({ ...options, refreshCopies: async () => true });
  const receipts = createTokenStore<Receipt>();

  /** Logs an error, and returns it as a result for the agent. */
  function failureOf(action: string, error: unknown): MyFilesAiResult {
    const fallback = 'file-operation-failed';
    const { kind, details } = myFilesFileFailure(error, fallback, 'file-operation');
    const { stage, code = 'unknown' } = details;
    log(`[library] my-files action=${action} stage=${stage} kind=${kind} code=${code}`);
    return { kind, ...details };
  }

  async function at(workspace: unknown, call: AgentCall): Promise<AgentRequest> {
    call.checkCurrent();
    const request = { ...call, workspace: await files.checkedWorkspace(workspace) };
    call.checkCurrent();
    return request;
  }

  function receiptOf(saved: MyFileNode, copies: WorkingCopyPaths, request: AgentRequest): string {
    const { scope, workspace } = request;
    const { id, sha256 } = saved;
    return receipts.add({ scope, workspace, id, sha256: sha256 ?? '', path: copies.workingPath });
  }

  async function download({ id }: Request<'download'>, request: AgentRequest) {
    const file = nodeOf(await cloud.list(request), id);
    const bytes = await cloud.read(file, request);
    const { name, sha256, byteSize: size } = file;
    const copies = await files.preserve(name, { working: bytes, original: bytes }, request);
    request.checkCurrent();
    return { id, name, sha256, size, ...copies };
  }

  async function replace({ id, sha256, path }: Request<'replace'>, request: AgentRequest) {
    const file = nodeOf(await cloud.list(request), id);
    if (file.sha256 !== sha256) throw new MyFilesFileError('replace-conflict');
    const content = await files.read(path, request);
    const original = await cloud.read(file, request);
    const { name, parentId } = file;
    const copies = await files.preserve(name, { working: content.bytes, original }, request);
    const save = async () => {
      request.checkCurrent();
      return cloud.save(content, parentId, { name, replace: { id, sha256 } }, request);
    };
    const { reused: _, ...saved } = await mapFileError(save, addDetails(copies));
    return { ...saved, ...copies, saveToken: receiptOf(saved.value, copies, request) };
  }

  async function writeLocal(
    { saveToken, localToken }: Request<'write_local'>,
    request: AgentRequest,
  ) {
    const receipt = receipts.find(saveToken, request);
    if (!receipt) throw new MyFilesFileError('invalid-save-token');
    const { id: cloudId, sha256 } = receipt;
    const cloudSaved = true;
    const file = nodeOf(await cloud.list(request), cloudId);
    if (file.sha256 !== sha256) throw new MyFilesFileError('replace-conflict', { cloudSaved });
    const written = await mapFileError(
      () => files.writeLocal(localToken, receipt, request),
      (failure) =>
        addDetails(
          failure.kind === 'local-save-unverified'
            ? { cloudSaved, localSaveUnverified: true }
            : { cloudSaved, localOriginalChanged: false },
        )(failure),
    );
    return { ...written, cloudSaved, cloudId };
  }

  async function act(fileRequest: FileRequest, request: AgentRequest): Promise<object> {
    switch (fileRequest.action) {
      case 'prepare_local': {
        const prepared = await files.prepare(fileRequest.path, request);
        request.checkCurrent();
        return prepared;
      }
      case 'download':
        return download(fileRequest, request);
      case 'replace':
        return replace(fileRequest, request);
      case 'upload': {
        const failed = (error: unknown) => failureOf('upload', error);
        const { refreshCopies } = options;
        const services = { cloud: batchCloud, files, refreshCopies, receiptOf, failureOf: failed };
        return uploadBatch(services, fileRequest, request);
      }
      case 'write_local':
        return writeLocal(fileRequest, request);
    }
  }

  return Object.freeze({
    async execute(fileRequest: FileRequest, call: AgentCall): Promise<MyFilesAiResult> {
      try {
        const result = await act(fileRequest, await at(fileRequest.workspace, call));
        return { kind: 'ok', ...result, scope: call.scope };
      } catch (error) {
        return failureOf(fileRequest.action, error);
      }
    },

    /** Saves a cloud file and its new text in the workspace, before the cloud file is replaced. */
    async preserveText(
      wantedFile: {
        readonly id: string;
        readonly sha256: string;
        readonly text: string;
        readonly workspace: unknown;
      },
      call: AgentCall,
    ): Promise<WorkingCopyPaths> {
      const request = await at(wantedFile.workspace, call);
      const file = nodeOf(await cloud.list(request), wantedFile.id);
      if (!isEditableLibraryTextName(file.name)) throw new MyFilesFileError('unsupported');
      if (file.sha256 !== wantedFile.sha256) throw new MyFilesFileError('replace-conflict');
      const original = await cloud.read(file, request);
      return files.preserve(
        file.name,
        { working: Buffer.from(wantedFile.text), original },
        request,
      );
    },

    async preserveNewText(
      wantedFile: { readonly name: string; readonly text: string; readonly workspace: unknown },
      call: AgentCall,
    ): Promise<WorkingCopyPaths> {
      const request = await at(wantedFile.workspace, call);
      return files.preserve(wantedFile.name, { working: Buffer.from(wantedFile.text) }, request);
    },

    failureOf,
  });
}
