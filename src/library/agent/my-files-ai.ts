import { isRecord } from '../../common/records.ts';
import type { CloudFilesOptions } from './cloud-files.ts';
import { createMyFilesFileService } from './file-service.ts';
import { type FindRequest, findByPath } from './find-by-path.ts';
import { type MyFilesAiResult, parseRequest } from './requests.ts';
import { type AgentCall, type AgentScope, createAgentCall } from './scope.ts';
import { runTextAction } from './text-actions.ts';
import { createMyFilesTextService } from './text-service.ts';

export interface MyFilesAiOptions extends CloudFilesOptions {
  readonly scope: AgentScope;
  /** Folder of all data of the app. */
  readonly userData: string;
}

/** The agent's actions on the user's cloud files. */
export interface MyFilesAi {
  /** Runs a request of the agent, which may be invalid. Abort the signal if the agent stops waiting. */
  execute(input: unknown, signal: AbortSignal): Promise<MyFilesAiResult>;
}

export function createMyFilesAi(options: MyFilesAiOptions): MyFilesAi {
  const { service, scope, refreshCopies } = options;
  const files = createMyFilesFileService(options);
  const text = createMyFilesTextService(options);

  /** Searches in a new listing. */
  async function find(request: FindRequest, call: AgentCall): Promise<MyFilesAiResult> {
    const result = await service.list();
    if (!call.isCurrent()) return { kind: 'signed-out' };
    if (result.kind !== 'live') return { kind: result.kind };
    const { found, ...page } = findByPath(result.listing.nodes, request);
    const name = request.kind === 'folder' ? 'folders' : 'files';
    return { kind: 'ok', scope: call.scope, [name]: found, ...page };
  }

  return Object.freeze<MyFilesAi>({
    async execute(input, signal) {
      if (signal.aborted) return { kind: 'cancelled' };
      if (!isRecord(input)) return { kind: 'bad-request' };
      const call = createAgentCall(scope, signal);
      if (!call) return { kind: 'signed-out' };
      // The agent learns the scope from the result of "find".
      if (input.action !== 'find' && input.scope !== call.scope) return { kind: 'scope-changed' };
      const request = parseRequest(input);
      if (!request) return { kind: 'bad-request' };
      switch (request.action) {
        case 'find':
          return find(request, call);
        case 'read':
        case 'update':
        case 'create':
          return runTextAction({ text, files, refreshCopies }, request, call);
        default:
          return files.execute(request, call);
      }
    },
  });
}
