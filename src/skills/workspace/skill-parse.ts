import { dirname, join } from 'node:path';
import { exists } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { readFrontmatter, skillFromFrontmatter } from '../archives/frontmatter.ts';
import { isSkillName } from '../archives/limits.ts';
import type { SkillProblem } from './records.ts';

export type ParsedSkill =
  | { readonly ok: true; readonly skill: { readonly name: string; readonly description: string } }
  | { readonly ok: false; readonly reasons: readonly SkillProblem[] };

/** The nearest folder upwards that is under version control, else the workspace itself. */
export async function findProjectRoot(workspace: string): Promise<string> {
  for (let folder = workspace; ; folder = dirname(folder)) {
    if (await exists(join(folder, '.git')).catch(() => false)) return folder;
    if (folder === dirname(folder)) return workspace;
  }
}

export function workspaceSkillRoots(projectRoot: string): readonly string[] {
  return [join(projectRoot, '.agents', 'skills')];
}

/** Whether the agent can use the skill, or else everything that it lacks. */
export function parseSkillText(text: string): ParsedSkill {
  const facts = readFrontmatter(text);
  if (facts.kind === 'missing') return { ok: false, reasons: [{ code: 'missing-frontmatter' }] };
  if (facts.kind === 'invalid') {
    return { ok: false, reasons: [{ code: 'invalid-yaml', detail: facts.message }] };
  }
  const skill = skillFromFrontmatter(facts);
  if (skill) return { ok: true, skill };
  const { name, description } = facts;
  const reasons: SkillProblem[] = [];
  if (name === undefined || name === null) reasons.push({ code: 'missing-name' });
  else if (!isSkillName(name)) reasons.push({ code: 'invalid-name', detail: String(name) });
  if (!isText(description) || description.trim() === '') {
    reasons.push({ code: 'missing-description' });
  }
  return { ok: false, reasons };
}
