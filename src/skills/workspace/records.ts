/** What an answer holds at most. */
export const CURRENT_WORKSPACE_LIMITS = Object.freeze({
  /** Of each file, in UTF-8. */
  textBytes: 256 * 1024,
  skillsPerRoot: 200,
  /** Both in UTF-16 code units. */
  idLength: 256,
  pathLength: 32_767,
});

export interface CurrentWorkspaceFile {
  readonly path: string;
  /** From the project's root on, with "/" between folders. */
  readonly relative: string;
  readonly text: string;
  /** There is more of it. */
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

/** A skill of the project: named and described, or with what keeps the agent from using it. */
export interface WorkspaceSkillFile extends CurrentWorkspaceFile {
  /** Its name in the folder of skills. */
  readonly entry: string;
  /** That folder, from the project's root on. */
  readonly root: string;
  readonly name?: string;
  readonly description?: string;
  readonly problems?: readonly SkillProblem[];
}

export interface CustomerNote extends CurrentWorkspaceFile {
  readonly customer: string;
}

/** What the agent reads from the folder that it works in. */
export interface CurrentWorkspaceView {
  readonly workspace: string;
  readonly projectRoot: string;
  /** From the project's root down to the workspace. */
  readonly agents: readonly CurrentWorkspaceFile[];
  readonly skills: readonly WorkspaceSkillFile[];
  /** A folder of skills holds more than are shown. */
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
  /** 'not-listed': the path is not one of those that are shown. */
  | { readonly ok: false; readonly code: WorkspaceFailureCode | 'not-listed' };
