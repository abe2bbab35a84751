import type { MyFilesFileService } from './file-service.ts';
import type { MyFilesAiResult, TextRequest } from './requests.ts';
import type { AgentCall } from './scope.ts';
import { applyEdits, createNameOf, textProblem } from './text.ts';
import type { MyFilesTextService, SaveTextResult } from './text-service.ts';
import type { WorkingCopyPaths } from './workspace.ts';

export interface TextActionServices {
  readonly text: MyFilesTextService;
  readonly files: Pick<MyFilesFileService, 'preserveText' | 'preserveNewText' | 'failureOf'>;
  /** Updates the assistants' copies of cloud files. Returns whether all are up to date. */
  readonly refreshCopies: () => Promise<boolean>;
}

/**
 * Failures after which the text may have been saved. The agent must check before it tries again.
 */
const UNCERTAIN_FAILURES: ReadonlySet<string> = new Set([
  'offline',
  'failed',
  'storage-unavailable',
  'signed-out',
]);

const SIGN_IN_CHANGED =
  'Sign-in changed. The save may have committed; do not retry under another identity.';
const NOT_CONFIRMED =
  'Cloud save completed, but read-back could not confirm the requested content. Read again before retrying.';

/** Reads a text file from My Files, or saves one and checks that it was saved. */
export async function runTextAction(
  services: TextActionServices,
  request: TextRequest,
  call: AgentCall,
): Promise<MyFilesAiResult> {
  const { text: service, files } = services;
  switch (request.action) {
    case 'read':
      return { ...(await service.read(request.id, call)), scope: call.scope };
    case 'update': {
      const { id, sha256, workspace } = request;
      const target = await newTextOf(service, request, call);
      if (target.kind !== 'ok') return target;
      const { text } = target;
      return save(services, call, text, {
        copy: () => files.preserveText({ id, sha256, text, workspace }, call),
        save: () => service.save(id, sha256, text, call),
        wantsCopies: workspace !== undefined,
      });
    }
    case 'create': {
      const { text, workspace } = request;
      const name = createNameOf(request.name);
      if (name === undefined) return { kind: 'invalid-name' };
      return save(services, call, text, {
        copy: () => files.preserveNewText({ name, text, workspace }, call),
        save: () => service.create(name, text, call),
        wantsCopies: workspace !== undefined,
      });
    }
  }
}

/** Returns the whole new text. Edits are only applied to the version that the agent has read. */
async function newTextOf(
  service: MyFilesTextService,
  { id, sha256, change }: Extract<TextRequest, { readonly action: 'update' }>,
  call: AgentCall,
) {
  if (typeof change === 'string') return { kind: 'ok', text: change } as const;
  const present = await service.read(id, call);
  if (present.kind !== 'ok') return present;
  if (present.sha256 !== sha256) return { kind: 'replace-conflict' } as const;
  return applyEdits(present.text, change);
}

async function save(
  { text: service, files, refreshCopies }: TextActionServices,
  call: AgentCall,
  text: string,
  steps: {
    readonly wantsCopies: boolean;
    readonly copy: () => Promise<WorkingCopyPaths>;
    readonly save: () => Promise<SaveTextResult>;
  },
): Promise<MyFilesAiResult> {
  const problem = textProblem(text);
  if (problem) return { kind: problem };
  let copies: Partial<WorkingCopyPaths> = {};
  try {
    if (steps.wantsCopies) copies = await steps.copy();
  } catch (error) {
    return files.failureOf('preserve-text', error);
  }
  const unverified = (more: object) => ({ kind: 'save-unverified', ...copies, ...more });

  const saved = await steps.save();
  if (!call.isCurrent()) return unverified({ message: SIGN_IN_CHANGED });
  if (saved.kind !== 'ok') {
    return UNCERTAIN_FAILURES.has(saved.kind) ? unverified({}) : { ...saved, ...copies };
  }
  const { value } = saved;
  const { id } = value;
  const copiesRefreshed = await refreshCopies();
  if (!call.isCurrent()) return unverified({ id });
  const present = await service.read(id, call);
  const isThere = present.kind === 'ok' && present.text === text && present.sha256 === value.sha256;
  if (!isThere) return unverified({ id, message: NOT_CONFIRMED });
  return { kind: 'ok', value, ...copies, verified: true, copiesRefreshed, scope: call.scope };
}
