import { pagePush, pageRequest } from '../../common/page-channel.ts';
import type {
  CopyLinkResult,
  UploadPlanAnswer,
  UploadProgress,
  UploadRunResult,
} from './records.ts';

/** Request of a page to upload an assistant after the user has confirmed the plan. */
export interface UploadRunArguments {
  readonly assistantId: string;
  readonly digest: string;
  readonly force?: boolean;
  readonly recreate?: boolean;
  /** Categories by skill name. */
  readonly skillCategories?: Readonly<Record<string, string>>;
}

/** A personal copy that the user has made of a workspace assistant. */
export interface CopiedAssistant {
  readonly copyId: string;
  readonly workspaceAssistantId: string;
}

export const assistantUploadRequests = {
  plan: pageRequest<[assistantId: string], UploadPlanAnswer>(
    'assistant-upload:plan',
    'main-window',
    1,
  ),
  run: pageRequest<[request: UploadRunArguments], UploadRunResult>(
    'assistant-upload:run',
    'main-window',
    1,
  ),
  copied: pageRequest<[copy: CopiedAssistant], CopyLinkResult>(
    'assistant-upload:copied',
    'main-window',
    1,
  ),
  uploaded: pageRequest<[], { readonly ids: readonly string[] }>(
    'assistant-upload:uploaded',
    'main-window',
  ),
} as const;

export const assistantUploadProgress = pagePush<[progress: UploadProgress]>(
  'assistant-upload:progress',
);
