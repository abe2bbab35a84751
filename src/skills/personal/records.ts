import type { SkillArchiveReason } from '../archives/archive-error.ts';

/** One of the user's own skills. Its folder has the same name. */
export interface LocalSkill {
  readonly name: string;
  readonly description: string;
}

/** A file or folder in a skill. */
export interface SkillPackageEntry {
  /** Path in the skill, with "/" between folders. */
  readonly path: string;
  readonly name: string;
  readonly meta: { readonly kind: 'directory' } | { readonly kind: 'file'; readonly size: number };
}

export type BinaryFormat = 'png' | 'jpeg' | 'gif' | 'webp' | 'pdf' | 'xlsx';

export type SkillPackageFile =
  | { readonly kind: 'bytes'; readonly format: BinaryFormat; readonly data: Uint8Array }
  | {
      readonly kind: 'text';
      readonly text: string;
      /** Only for Markdown: the text without frontmatter and images. */
      readonly previewText?: string;
      /** True for Markdown that is too long or complex for a preview. */
      readonly sourceOnly?: true;
    }
  | { readonly kind: 'unsupported' };

/** 'blocked': a link, or something else that could expose a file outside the skill. */
export type SkillPackageFailure = 'missing' | 'invalid' | 'blocked' | 'too-large' | 'failed';

export type SkillPackageResult<Value> =
  { readonly kind: 'ok'; readonly value: Value } | { readonly kind: SkillPackageFailure };

export type LocalSkillImportResult =
  | { readonly kind: 'ok'; readonly value: LocalSkill }
  | { readonly kind: 'cancelled' }
  | {
      readonly kind: 'invalid';
      readonly reason: SkillArchiveReason | 'source-not-file';
      /** Path in the archive that causes the problem. */
      readonly path?: string;
    }
  /** The user already has a skill with this name. */
  | { readonly kind: 'conflict' }
  | {
      readonly kind: 'failed';
      readonly reason?: 'permission-denied' | 'write-failed' | 'read-failed';
    };
