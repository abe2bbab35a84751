import { dirname, join } from 'node:path';
import { exists } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { readFrontmatter, skillFromFrontmatter } from '../archives/frontmatter.ts';
import { isSkillName } from '../archives/limits.ts';
import type { SkillProblem } from './records.ts';

export type ParsedSkill =
  | { readonly ok: true; readonly skill: { readonly name: string; readonly description: string } }
  | { readonly ok: false; readonly reasons: readonly SkillProblem[] };

/** Returns the closest parent folder with a Git repository, or the workspace itself. */
export async function findProjectRoot(workspace: string): Promise<string> {
  for (let folder = workspace; ; folder = dirname(folder)) {
    if (await exists(join(folder, '.git')).catch(() => false)) return folder;
    if (folder === dirname(folder)) return workspace;
  }
}

export function workspaceSkillRoots(projectRoot: string): readonly string[] {
  return [join(projectRoot, '.agents', 'skills')];
}

/** Parses a `SKILL.md`. Returns all problems if the agent cannot use the skill. */
export function parseSkillText(text: string): ParsedSkill {
  const frontmatter = readFrontmatter(text);
  if (frontmatter.kind === 'missing')
    return { ok: false, reasons: [{ code: 'missing-frontmatter' }] };
  if (frontmatter.kind === 'invalid') {
    return { ok: false, reasons: [{ code: 'invalid-yaml', detail: frontmatter.message }] };
  }
  const skill = skillFromFrontmatter(frontmatter);
  if (skill) return { ok: true, skill };
  const { name, description } = frontmatter;
  const reasons: SkillProblem[] = [];
  if (name === undefined || name === null) reasons.push({ code: 'missing-name' });
  else if (!isSkillName(name)) reasons.push({ code: 'invalid-name', detail: String(name) });
  if (!isText(description) || description.trim() === '') {
    reasons.push({ code: 'missing-description' });
  }
  return { ok: false, reasons };
}
