import type { DropReason, MAX_LENGTHS, MaterialKind } from '../assistants/records.ts';
import type { SkillCategory } from './categories.ts';

/** "block" prevents the upload, "warn" is only shown. */
type Status = 'ok' | 'warn' | 'block';

export interface TargetItem {
  readonly category: 'target';
  readonly status: Status;
  readonly reason: 'create' | 'recreate' | 'update' | 'too-long';
  readonly name: string;
  readonly workspaceAssistantId?: string;
  readonly renamedFrom?: string;
  /** Fields that are too long. Colleagues' apps would drop the assistant. */
  readonly excess?: readonly LengthExcess[];
}

export interface LengthExcess {
  readonly field: keyof typeof MAX_LENGTHS;
  /** In characters, or in entries for a list. */
  readonly length: number;
  readonly limit: number;
}

/** Why one of the user's own skills cannot be published in the market. */
export type SkillPackageFault =
  | 'package-layout'
  | 'package-too-many-files'
  | 'package-file-too-large'
  | 'package-too-large'
  | 'package-not-text'
  | 'package-frontmatter'
  | 'package-unreadable';

export interface SkillItem {
  readonly category: 'skill';
  readonly status: Status;
  readonly reason:
    | 'own-published'
    | 'own-publish'
    | 'own-update'
    | 'market'
    | 'market-modified'
    | 'builtin-local-only'
    | 'missing'
    | SkillPackageFault;
  readonly name: string;
  readonly marketId?: string;
  readonly skillCategory?: SkillCategory;
  readonly contentHash?: string;
  readonly fileCount?: number;
  readonly byteSize?: number;
  /** Path in the skill that causes the problem. */
  readonly detail?: string;
}

export interface MaterialItem {
  readonly category: 'material';
  readonly status: Status;
  readonly reason:
    | 'purpose-missing'
    | 'purpose-too-long'
    | 'team-space'
    | 'my-files-unavailable'
    | 'team-space-unavailable'
    | 'missing'
    | 'too-many-files'
    | 'file-too-large'
    | 'local'
    | 'my-files'
    | 'quota-exceeded';
  readonly source: 'local' | 'my-files' | 'team-space';
  readonly kind: MaterialKind;
  readonly ref: string;
  readonly name: string;
  readonly fileCount?: number;
  readonly byteSize?: number;
  /** The files that Team Space does not have yet. */
  readonly sendFileCount?: number;
  readonly sendByteSize?: number;
  /** Path in the material that causes the problem. */
  readonly file?: string;
  /** Files that colleagues have changed in Team Space, and the upload would replace. */
  readonly overwritten?: readonly string[];
  readonly limitBytes?: number;
  readonly remainingBytes?: number;
}

/** An absolute path in the instructions. Colleagues do not have this file. */
export interface InstructionItem {
  readonly category: 'instruction';
  readonly status: 'warn';
  readonly reason: 'absolute-path';
  readonly line: number;
  readonly excerpt: string;
}

export type UploadPlanItem = TargetItem | SkillItem | MaterialItem | InstructionItem;

export interface FileTotals {
  readonly fileCount: number;
  readonly byteSize: number;
}

/** What an upload would do. The user confirms it first. */
export interface UploadPlan {
  readonly assistantId: string;
  readonly assistantName: string;
  /** Slug of the workspace. */
  readonly workspace: string;
  readonly items: readonly UploadPlanItem[];
  readonly blocked: boolean;
  /** Files that the upload would send. */
  readonly totals: FileTotals;
  /** Hash of the whole plan. It differs if anything has changed since the user saw the plan. */
  readonly digest: string;
}

export type PlanFailure =
  'not-found' | 'offline' | 'signed-out' | 'forbidden' | 'unavailable' | 'links-unreadable';

export type UploadPlanAnswer =
  | { readonly kind: 'ok'; readonly plan: UploadPlan }
  | { readonly kind: 'unavailable'; readonly reason: PlanFailure };

export interface CopyLinkResult {
  readonly kind: 'linked' | 'unlinked';
}

export interface NamedRecord {
  readonly id: string;
  readonly name: string;
}

/** The assistant in the workspace has changed since this computer uploaded it. */
export interface AssistantConflict {
  readonly changedFields: readonly string[];
  readonly updatedBy: NamedRecord | null;
  readonly updatedAt: string | null;
  /** True if the app compared the contents itself, because it does not know the last version. */
  readonly unverified?: true;
}

export interface FaultyReference {
  readonly kind: string;
  readonly id: string;
}

/** Stages of an upload, in their order. */
export type UploadStage = 'skills' | 'materials' | 'assistant';

export type UploadFailureReason =
  | PlanFailure
  /** Something has changed since the user confirmed the plan. */
  | 'stale'
  | 'blocked'
  /** Another upload of the same assistant is running. */
  | 'busy'
  | 'skill-invalid'
  | 'skill-name-taken'
  | 'profile-incomplete'
  | 'team-space-unavailable'
  | 'quota-exceeded'
  | 'file-too-large'
  | 'material-unreadable'
  | 'assistant-gone'
  | 'assistant-changed'
  | 'invalid-reference'
  /** The server has the assistant, but this app and those of colleagues leave it out. */
  | 'not-listed'
  | 'failed';

export interface StageFailure {
  readonly reason: UploadFailureReason;
  readonly reference?: FaultyReference;
  readonly conflict?: AssistantConflict;
  /** The cause of "not-listed". */
  readonly dropped?: DropReason;
  /** Name or path of the material, as the user knows it. */
  readonly material?: string;
  /**
   * Names of the user's own skills: those that another skill has, and those that were published.
   */
  readonly skills?: { readonly taken: readonly string[]; readonly published: readonly string[] };
}

export interface WrittenAssistant {
  readonly workspaceAssistantId: string;
  readonly created: boolean;
}

export type UploadRunResult =
  | ({ readonly kind: 'ok' } & WrittenAssistant)
  | ({
      readonly kind: 'failed';
      readonly stage: 'plan' | UploadStage;
      /** The current plan, if the reason is "stale" or "blocked". */
      readonly plan?: UploadPlan;
    } & StageFailure);

export interface UploadProgress {
  readonly assistantId: string;
  readonly stage: UploadStage;
  readonly done: number;
  readonly total: number;
}
