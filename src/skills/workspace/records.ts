/** Limits for one result. */
export const CURRENT_WORKSPACE_LIMITS = Object.freeze({
  /** Limit for the text of each file, in UTF-8. */
  textBytes: 256 * 1024,
  skillsPerRoot: 200,
  /** In UTF-16 code units. */
  idLength: 256,
  pathLength: 32_767,
});

export interface CurrentWorkspaceFile {
  readonly path: string;
  /** Path in the project, with "/" between folders. */
  readonly relative: string;
  readonly text: string;
  /** True if the file is longer than the text. */
  readonly truncated: boolean;
}

export const SKILL_PROBLEM_CODES = [
  'missing-file',
  'invalid-yaml',
  'missing-frontmatter',
  'missing-name',
  'missing-description',
  'invalid-name',
  'invalid-invocation',
  'unreadable',
] as const;

export interface SkillProblem {
  readonly code: (typeof SKILL_PROBLEM_CODES)[number];
  readonly detail?: string;
}

/** A skill of the project, with its name and description or with its problems. */
export interface WorkspaceSkillFile extends CurrentWorkspaceFile {
  /** Name of its file or folder in the folder for skills. */
  readonly entry: string;
  /** Path of the folder for skills in the project. */
  readonly root: string;
  readonly name?: string;
  readonly description?: string;
  readonly problems?: readonly SkillProblem[];
}

export interface CustomerNote extends CurrentWorkspaceFile {
  readonly customer: string;
}

/** The files that the agent reads in a workspace. */
export interface CurrentWorkspaceView {
  readonly workspace: string;
  readonly projectRoot: string;
  /** The `AGENTS.md` files from the project's root down to the workspace. */
  readonly agents: readonly CurrentWorkspaceFile[];
  readonly skills: readonly WorkspaceSkillFile[];
  /** True if there are more skills than shown. */
  readonly skillsTruncated: boolean;
  readonly promptDirectory: string;
  readonly prompt: CurrentWorkspaceFile | null;
  readonly customers: readonly CustomerNote[];
}

export type WorkspaceFailureCode = 'invalid-request' | 'workspace-not-found' | 'unavailable';

export type CurrentWorkspaceResult =
  | { readonly ok: true; readonly value: CurrentWorkspaceView }
  | { readonly ok: false; readonly code: WorkspaceFailureCode };

export type RevealResult =
  | { readonly ok: true }
  /** 'not-listed': a new view does not contain the path. */
  | { readonly ok: false; readonly code: WorkspaceFailureCode | 'not-listed' };
