import type { DropReason, MAX_LENGTHS, MaterialKind } from '../assistants/records.ts';
import type { SkillCategory } from './categories.ts';

/** "block" keeps the upload from beginning, "warn" is only shown. */
type Status = 'ok' | 'warn' | 'block';

export interface TargetItem {
  readonly category: 'target';
  readonly status: Status;
  readonly reason: 'create' | 'recreate' | 'update' | 'too-long';
  readonly name: string;
  readonly workspaceAssistantId?: string;
  readonly renamedFrom?: string;
  /** What has to be shortened, or colleagues would never see the assistant. */
  readonly excess?: readonly LengthExcess[];
}

export interface LengthExcess {
  readonly field: keyof typeof MAX_LENGTHS;
  /** Both in characters or entries. */
  readonly length: number;
  readonly limit: number;
}

/** Why the market would not take a skill of the person's own. */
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
  /** The path in the skill that is to blame. */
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
  /** What Team Space does not have yet. */
  readonly sendFileCount?: number;
  readonly sendByteSize?: number;
  readonly file?: string;
  readonly limitBytes?: number;
  readonly remainingBytes?: number;
}

/** The instructions name a place on this computer, which colleagues do not have. */
export interface InstructionItem {
  readonly category: 'instruction';
  readonly status: 'warn';
  readonly reason: 'absolute-path';
  readonly line: number;
  readonly excerpt: string;
}

export type UploadPlanItem = TargetItem | SkillItem | MaterialItem | InstructionItem;

export interface Amount {
  readonly fileCount: number;
  readonly byteSize: number;
}

/** What an upload would do, for the person to agree to. */
export interface UploadPlan {
  readonly assistantId: string;
  readonly assistantName: string;
  /** Its slug. */
  readonly workspace: string;
  readonly items: readonly UploadPlanItem[];
  readonly blocked: boolean;
  /** What there is to send. */
  readonly totals: Amount;
  /** Another one as soon as anything is not as the person has seen it. */
  readonly digest: string;
}

export type PlanFailure =
  'not-found' | 'offline' | 'signed-out' | 'forbidden' | 'unavailable' | 'links-unreadable';

export type UploadPlanAnswer =
  | { readonly kind: 'ok'; readonly plan: UploadPlan }
  | { readonly kind: 'unavailable'; readonly reason: PlanFailure };

export interface CopyLinkAnswer {
  readonly kind: 'linked' | 'unlinked';
}

export interface NamedRecord {
  readonly id: string;
  readonly name: string;
}

/** Somebody has changed the assistant since this computer wrote it. */
export interface AssistantConflict {
  readonly changedFields: readonly string[];
  readonly updatedBy: NamedRecord | null;
  readonly updatedAt: string | null;
  /** This computer thinks so; the server was not asked. */
  readonly unverified?: true;
}

export interface FaultyReference {
  readonly kind: string;
  readonly id: string;
}

/** In the order in which an upload goes through them. */
export type UploadStage = 'skills' | 'materials' | 'assistant';

export type UploadFailureReason =
  | PlanFailure
  /** What the person agreed to is no longer what would be sent. */
  | 'stale'
  | 'blocked'
  /** Another upload of the same assistant runs. */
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
  /** As the person knows it. */
  readonly material?: string;
  /** Of the person's own, by name: those that others have the names of, and those that are there now. */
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
      /** The one that holds now. */
      readonly plan?: UploadPlan;
    } & StageFailure);

export interface UploadProgress {
  readonly assistantId: string;
  readonly stage: UploadStage;
  readonly done: number;
  readonly total: number;
}
