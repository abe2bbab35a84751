import { readFileBounded } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { PickFiles } from '../../platform/index.ts';
import { SKILL_UPLOAD_LIMITS } from '../archives/limits.ts';
import { LocalSkillPackageReader } from './package-reader.ts';
import { localSkillRequests } from './page-api.ts';
import type { LocalSkillImportResult } from './records.ts';
import { isAccessDenied, type LocalSkillStore } from './store.ts';
import { skillZipPickerTitle } from './texts.ts';

export interface LocalSkillRequestOptions {
  readonly requests: PageRequestRegistry;
  readonly store: LocalSkillStore;
  readonly pickFiles: PickFiles;
  readonly log: Log;
}

/** Registers the page requests for the user's own skills. */
export function registerLocalSkillHandlers(options: LocalSkillRequestOptions): void {
  const { requests, store, pickFiles, log } = options;
  const reader = new LocalSkillPackageReader(store.home);
  requests.handle(localSkillRequests.list, () => orFailed(store.list()));
  requests.handle(localSkillRequests.detail, ([name]) => orFailed(store.detail(name)));
  requests.handle(localSkillRequests.files, ([name, path]) => reader.list(name, path));
  requests.handle(localSkillRequests.read, ([name, path]) => reader.read(name, path));

  function failed(error: unknown): LocalSkillImportResult {
    const reason = isAccessDenied(error) ? 'permission-denied' : 'read-failed';
    log(`[skills-local] import failed: stage=read reason=${reason}`);
    return { kind: 'failed', reason };
  }

  async function importZip(): Promise<LocalSkillImportResult> {
    const filter = { name: 'Skill ZIP', ending: 'zip' };
    const [path] = await pickFiles({ kind: 'file', title: skillZipPickerTitle, filter });
    if (path === undefined) return { kind: 'cancelled' };
    const content = await readFileBounded(path, { maxBytes: SKILL_UPLOAD_LIMITS.zipBytes });
    switch (content.kind) {
      case 'read':
        return store.import(content.bytes);
      case 'not-a-file':
        return { kind: 'invalid', reason: 'source-not-file' };
      case 'too-large':
        log('[skills-local] import rejected: stage=picker reason=zip-too-large');
        return { kind: 'invalid', reason: 'zip-too-large' };
      case 'changed':
        return failed(undefined);
      case 'failed':
        return failed(content.error);
    }
  }
  requests.handle(localSkillRequests.importZip, () => importZip().catch(failed));
}

async function orFailed<Value>(asked: Promise<Value>) {
  try {
    return { kind: 'ok', value: await asked } as const;
  } catch {
    return { kind: 'failed' } as const;
  }
}
