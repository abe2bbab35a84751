import type { SkillFile } from './archives/content-hash.ts';
import type { SkillPackageFault } from './upload/records.ts';

/** A skill of the person's own, as it would be published. */
export type OwnSkillPackage =
  | {
      readonly kind: 'ok';
      /** In the order of their paths. */
      readonly files: readonly SkillFile[];
      readonly contentHash: string;
      readonly fileCount: number;
      readonly byteSize: number;
    }
  | {
      readonly kind: 'invalid';
      readonly reason: SkillPackageFault;
      /** The path concerned, within the skill. */
      readonly detail?: string;
    };

/** Where a skill that an assistant names comes from. */
export type SkillSource =
  | { readonly kind: 'own'; readonly directory: string; readonly package: OwnSkillPackage }
  | {
      readonly kind: 'market';
      readonly marketId: string;
      readonly directory: string;
      /** Of the installed version. */
      readonly contentHash: string;
      /** Of what lies there now; null when nobody can tell. */
      readonly localContentHash: string | null;
    }
  | { readonly kind: 'builtin' }
  | { readonly kind: 'missing' };
