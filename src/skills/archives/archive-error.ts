export type SkillArchiveReason =
  | 'zip-too-large'
  | 'archive-corrupt'
  | 'unsupported-zip'
  | 'too-many-entries'
  | 'encrypted-zip'
  | 'symbolic-link'
  | 'skill-md-too-large'
  | 'file-too-large'
  | 'expanded-too-large'
  | 'checksum-mismatch'
  | 'unsupported-compression'
  | 'duplicate-path'
  | 'invalid-encoding'
  | 'missing-skill-md'
  | 'too-many-files'
  | 'unsafe-path'
  | 'resource-path'
  | 'missing-frontmatter'
  | 'invalid-yaml'
  | 'invalid-name'
  | 'name-too-long'
  | 'missing-description'
  | 'description-too-long';

/** Tells why a skill archive is refused. The message is for the log. */
export class SkillArchiveError extends Error {
  override readonly name = 'SkillArchiveError';
  readonly reason: SkillArchiveReason;
  /** Path in the archive that causes the problem. */
  readonly path: string | undefined;

  constructor(reason: SkillArchiveReason, message: string, path?: string) {
    super(message);
    this.reason = reason;
    this.path = path;
  }
}
