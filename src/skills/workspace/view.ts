import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { errorCodeOrUnknown } from '../../common/errors.ts';
import { isWithin } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { SKILL_FILE } from '../archives/limits.ts';
import {
  CURRENT_WORKSPACE_LIMITS,
  type CurrentWorkspaceFile,
  type CurrentWorkspaceView,
  type WorkspaceSkillFile,
} from './records.ts';
import { findProjectRoot, parseSkillText, workspaceSkillRoots } from './skill-parse.ts';
import { readTextExcerpt, type TextExcerpt } from './text-excerpt.ts';
import { readWorkspacePrompts, WORKSPACE_PROMPT_DIRECTORY } from './workspace-prompts.ts';

const { textBytes, skillsPerRoot } = CURRENT_WORKSPACE_LIMITS;

/** Reads all files that give instructions to the agent in this folder. */
export async function readCurrentWorkspace(
  folder: string,
  log: Log,
): Promise<CurrentWorkspaceView> {
  const workspace = resolve(folder);
  const projectRoot = await findProjectRoot(workspace);
  const relativePath = (path: string) => relative(projectRoot, path).replaceAll(sep, '/');
  const toFile = (path: string, { text, truncated }: TextExcerpt): CurrentWorkspaceFile => ({
    path,
    relative: relativePath(path),
    text,
    truncated,
  });

  async function readAgents(): Promise<readonly CurrentWorkspaceFile[]> {
    const agents: CurrentWorkspaceFile[] = [];
    for (const folder of folderChain(projectRoot, workspace)) {
      const path = join(folder, 'AGENTS.md');
      const content = await readTextExcerpt(path, textBytes);
      if (content.kind === 'read') agents.push(toFile(path, content));
      if (content.kind === 'failed') {
        log(`AGENTS.md skipped: stage=read error=${errorCodeOrUnknown(content.error)}`);
      }
    }
    return agents;
  }

  async function readSkill(root: string, entry: SkillEntry): Promise<WorkspaceSkillFile> {
    const path = entry.isDirectory ? join(root, entry.name, SKILL_FILE) : join(root, entry.name);
    const place = { entry: entry.name, root: relativePath(root) };
    const content = await readTextExcerpt(path, textBytes);
    if (content.kind === 'read') {
      const parsed = parseSkillText(content.text);
      const details = parsed.ok ? parsed.skill : { problems: parsed.reasons };
      return { ...toFile(path, content), ...place, ...details };
    }
    const empty = { ...toFile(path, { text: '', truncated: false }), ...place };
    if (content.kind === 'missing') return { ...empty, problems: [{ code: 'missing-file' }] };
    const detail = content.kind === 'failed' ? errorCodeOrUnknown(content.error) : 'unknown';
    log(`skill unreadable: stage=read error=${detail}`);
    return { ...empty, problems: [{ code: 'unreadable', detail }] };
  }

  const agents = await readAgents();
  const skills: WorkspaceSkillFile[] = [];
  let skillsTruncated = false;
  for (const root of workspaceSkillRoots(projectRoot)) {
    const entries = await skillEntries(root, log);
    if (entries.length > skillsPerRoot) skillsTruncated = true;
    for (const entry of entries.slice(0, skillsPerRoot)) skills.push(await readSkill(root, entry));
  }
  const { prompt, customers } = await readWorkspacePrompts(workspace, { textBytes, warn: log });
  return {
    workspace,
    projectRoot,
    agents,
    skills,
    skillsTruncated,
    promptDirectory: WORKSPACE_PROMPT_DIRECTORY,
    prompt: prompt && toFile(prompt.file, prompt),
    customers: customers.map(({ customer, file, ...head }) => ({
      customer,
      ...toFile(file, head),
    })),
  };
}

/** Returns the folders from the project's root down to the workspace. */
function folderChain(projectRoot: string, workspace: string): readonly string[] {
  const chain = [workspace];
  if (!isWithin(projectRoot, workspace)) return chain;
  for (let folder = workspace; folder !== projectRoot; ) {
    folder = dirname(folder);
    chain.unshift(folder);
  }
  return chain;
}

interface SkillEntry {
  readonly name: string;
  readonly isDirectory: boolean;
}

/** Lists the skills by name, up to the limit plus one. */
async function skillEntries(root: string, log: Log): Promise<readonly SkillEntry[]> {
  let listed: readonly Dirent[];
  try {
    listed = await readdir(root, { withFileTypes: true });
  } catch (error) {
    const code = errorCodeOrUnknown(error);
    if (code !== 'ENOENT' && code !== 'ENOTDIR') {
      log(`skill root skipped: stage=list error=${code}`);
    }
    return [];
  }
  const entries: SkillEntry[] = [];
  for (const entry of listed.toSorted((left, right) => left.name.localeCompare(right.name))) {
    if (entries.length > skillsPerRoot) break;
    const { name } = entry;
    const kind = entry.isSymbolicLink()
      ? await stat(join(root, name)).catch(() => undefined)
      : entry;
    const isDirectory = kind?.isDirectory() ?? false;
    if (isDirectory || (kind?.isFile() && name.endsWith('.md')))
      entries.push({ name, isDirectory });
  }
  return entries;
}
