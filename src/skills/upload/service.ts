import { signedInWorkspace } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import { isPlivexId, plivexAssistantIdOf } from '../assistants/records.ts';
import { UploadLinksUnreadableError } from './links.ts';
import { prepareUpload } from './plan.ts';
import type {
  CopyLinkResult,
  UploadPlanAnswer,
  UploadProgress,
  UploadRunResult,
} from './records.ts';
import { runAssistantUpload, type UploadRunOptions, type UploadRunRequest } from './run.ts';
import { parseUploadSourceRecord } from './source-record.ts';

/** Uploads the user's own assistants to the workspace, with skills and materials. Never rejects. */
export interface AssistantUpload {
  plan(assistantId: string): Promise<UploadPlanAnswer>;
  /** Runs one upload at a time for each assistant. Repeating a request returns the running one. */
  run(
    request: UploadRunRequest,
    onProgress: (progress: UploadProgress) => void,
  ): Promise<UploadRunResult>;
  /** Returns the ids of the user's assistants that this computer has uploaded. */
  uploadedIds(): Promise<readonly string[]>;
  /** Call when the user has copied a workspace assistant. Uploading the copy then updates it. */
  linkCopy(copyId: string, workspaceAssistantId: string): Promise<CopyLinkResult>;
}

interface RunningUpload {
  readonly confirmation: string;
  readonly result: Promise<UploadRunResult>;
}

const UNLINKED: CopyLinkResult = { kind: 'unlinked' };

export function createAssistantUpload(options: UploadRunOptions): AssistantUpload {
  const { links, session, readRecord, readWorkspaceAssistants, log } = options;
  /** Keys are the ids of the assistants. */
  const running = new Map<string, RunningUpload>();
  /** Versions in the workspace that the user was asked about, by the ids of the assistants. */
  const askedVersions = new Map<string, string | null>();

  async function runOnce(
    request: UploadRunRequest,
    onProgress: (progress: UploadProgress) => void,
  ): Promise<UploadRunResult> {
    const { assistantId } = request;
    try {
      const run = { ...request, overwrittenVersion: askedVersions.get(assistantId) };
      const result = await runAssistantUpload(options, run, onProgress);
      if (result.kind === 'ok') askedVersions.delete(assistantId);
      else if (result.conflict) askedVersions.set(assistantId, result.conflict.updatedAt);
      return result;
    } catch (error) {
      if (error instanceof UploadLinksUnreadableError) {
        return { kind: 'failed', stage: 'plan', reason: 'links-unreadable' };
      }
      log(`run — stage=plan assistant=${assistantId} (${describeError(error)})`);
      return { kind: 'failed', stage: 'plan', reason: 'failed' };
    } finally {
      running.delete(assistantId);
    }
  }

  async function link(copyId: string, workspaceAssistantId: string): Promise<CopyLinkResult> {
    const slug = signedInWorkspace(session);
    const originalId = plivexAssistantIdOf(workspaceAssistantId);
    if (!slug || !isPlivexId(copyId) || !isPlivexId(originalId)) return UNLINKED;
    const [found, read] = await Promise.all([readRecord(copyId), readWorkspaceAssistants()]);
    const record = found.kind === 'ok' ? parseUploadSourceRecord(found.assistant) : undefined;
    if (record?.id !== copyId) {
      const problem = `is not a personal assistant the Host answered (${found.kind})`;
      log(`copy-link — copy=${copyId} ${problem}`);
      return UNLINKED;
    }
    const shared = read.kind === 'present' && read.cache.slug === slug ? read.cache.assistants : [];
    const original = shared.find(({ id }) => id === workspaceAssistantId);
    if (!original) {
      const problem = 'is not in the workspace list';
      log(`copy-link — copy=${copyId} original=${workspaceAssistantId} ${problem}`);
      return UNLINKED;
    }
    if (await links.get(slug, copyId)) return { kind: 'linked' };
    await links.put(slug, copyId, {
      workspaceAssistantId: originalId,
      contentUpdatedAt: original.contentUpdatedAt ?? null,
      materials: new Map(),
      uploadedAt: 0,
    });
    log(`copy-link — copy=${copyId} linked to workspace assistant ${workspaceAssistantId}`);
    return { kind: 'linked' };
  }

  return Object.freeze<AssistantUpload>({
    async plan(assistantId) {
      try {
        const prepared = await prepareUpload(options, assistantId);
        return prepared.kind === 'ok' ? { kind: 'ok', plan: prepared.plan } : prepared;
      } catch (error) {
        log(`plan — assistant=${assistantId} (${describeError(error)})`);
        return { kind: 'unavailable', reason: 'unavailable' };
      }
    },
    async run(request, onProgress) {
      const { assistantId, digest, force, recreate, skillCategories } = request;
      const categories = [...skillCategories].sort(([one], [other]) => (one < other ? -1 : 1));
      const confirmation = JSON.stringify([digest, force, recreate, categories]);
      const current = running.get(assistantId);
      if (current?.confirmation === confirmation) return current.result;
      if (current) {
        log(`run — stage=plan assistant=${assistantId} another upload of it is running`);
        return { kind: 'failed', stage: 'plan', reason: 'busy' };
      }
      const result = runOnce(request, onProgress);
      running.set(assistantId, { confirmation, result });
      return result;
    },
    async uploadedIds() {
      const slug = signedInWorkspace(session);
      if (!slug) return [];
      try {
        return await links.uploadedIds(slug);
      } catch (error) {
        log(`uploaded — the links could not be read (${describeError(error)})`);
        return [];
      }
    },
    async linkCopy(copyId, workspaceAssistantId) {
      try {
        return await link(copyId, workspaceAssistantId);
      } catch (error) {
        log(`copy-link — copy=${copyId} (${describeError(error)})`);
        return UNLINKED;
      }
    },
  });
}
