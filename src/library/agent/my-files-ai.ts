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
  /** The app's own folder. */
  readonly userData: string;
}

/** What the agent does with the person's cloud files. */
export interface MyFilesAi {
  /** Answers whatever the agent has sent. The signal fires when it does not wait any more. */
  execute(input: unknown, signal: AbortSignal): Promise<MyFilesAiResult>;
}

export function createMyFilesAi(options: MyFilesAiOptions): MyFilesAi {
  const { service, scope, refreshCopies } = options;
  const files = createMyFilesFileService(options);
  const text = createMyFilesTextService(options);

  /** Only in what the server has now. */
  async function find(request: FindRequest, call: AgentCall): Promise<MyFilesAiResult> {
    const answer = await service.list();
    if (!call.isCurrent()) return { kind: 'signed-out' };
    if (answer.kind !== 'live') return { kind: answer.kind };
    const { found, ...page } = findByPath(answer.listing.nodes, request);
    const name = request.kind === 'folder' ? 'folders' : 'files';
    return { kind: 'ok', scope: call.scope, [name]: found, ...page };
  }

  return Object.freeze<MyFilesAi>({
    async execute(input, signal) {
      if (signal.aborted) return { kind: 'cancelled' };
      if (!isRecord(input)) return { kind: 'bad-request' };
      const call = createAgentCall(scope, signal);
      if (!call) return { kind: 'signed-out' };
      // By its answer the agent learns the scope.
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
