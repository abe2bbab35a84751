import type { SkillArchiveReason } from '../archives/archive-error.ts';

/** A skill of the person's own: a folder of that name. */
export interface LocalSkill {
  readonly name: string;
  readonly description: string;
}

/** What lies in a folder of a skill. */
export interface SkillPackageEntry {
  /** From the skill's folder on, with "/" between folders. */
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
      /** Of Markdown: the same without frontmatter and images. */
      readonly previewText?: string;
      /** Markdown that is too much to make a preview of. */
      readonly sourceOnly?: true;
    }
  | { readonly kind: 'unsupported' };

/** 'blocked': a link, or anything else through which a file from elsewhere could be read. */
export type SkillPackageFailure = 'missing' | 'invalid' | 'blocked' | 'too-large' | 'failed';

export type SkillPackageResult<Value> =
  { readonly kind: 'ok'; readonly value: Value } | { readonly kind: SkillPackageFailure };

export type LocalSkillImportResult =
  | { readonly kind: 'ok'; readonly value: LocalSkill }
  | { readonly kind: 'cancelled' }
  | {
      readonly kind: 'invalid';
      readonly reason: SkillArchiveReason | 'source-not-file';
      /** The file in the archive that it is about. */
      readonly path?: string;
    }
  /** There is a skill of that name already. */
  | { readonly kind: 'conflict' }
  | {
      readonly kind: 'failed';
      readonly reason?: 'permission-denied' | 'write-failed' | 'read-failed';
    };
