import { pagePush, pageRequest } from '../../common/page-channel.ts';
import type {
  CopyLinkAnswer,
  UploadPlanAnswer,
  UploadProgress,
  UploadRunResult,
} from './records.ts';

/** What a page says of a run that the person has agreed to. */
export interface UploadRunArguments {
  readonly assistantId: string;
  readonly digest: string;
  readonly force?: boolean;
  readonly recreate?: boolean;
  /** By the skill's name. */
  readonly skillCategories?: Readonly<Record<string, string>>;
}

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
  run: pageRequest<[wish: UploadRunArguments], UploadRunResult>(
    'assistant-upload:run',
    'main-window',
    1,
  ),
  copied: pageRequest<[copy: CopiedAssistant], CopyLinkAnswer>(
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
