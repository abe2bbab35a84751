import type { PageChannel } from '../../common/page-channel.ts';
import { isOneOf, isRecord, isText, parseEach } from '../../common/records.ts';
import { currentWorkspaceRequests } from './page-api.ts';
import {
  type CurrentWorkspaceFile,
  type CurrentWorkspaceResult,
  type CustomerNote,
  type RevealResult,
  SKILL_PROBLEM_CODES,
  type SkillProblem,
  type WorkspaceSkillFile,
} from './records.ts';

/** Creates the page global `ravkCurrentWorkspace`. Its methods never reject. */
export function createCurrentWorkspaceBridge(channel: PageChannel) {
  return Object.freeze({
    async read(workspaceId: string): Promise<CurrentWorkspaceResult> {
      const request = { workspaceId: String(workspaceId) };
      const response = channel.request(currentWorkspaceRequests.read, request);
      return parseCurrentWorkspaceResult(await response.catch(() => undefined));
    },
    async reveal(workspaceId: string, path: string): Promise<RevealResult> {
      const request = { workspaceId: String(workspaceId), path: String(path) };
      const response = channel.request(currentWorkspaceRequests.reveal, request);
      return parseRevealResult(await response.catch(() => undefined));
    },
  });
}

/** Returns "unavailable" if any entry is invalid. */
export function parseCurrentWorkspaceResult(response: unknown): CurrentWorkspaceResult {
  const unavailable = { ok: false, code: 'unavailable' } as const;
  if (!isRecord(response)) return unavailable;
  const { ok, code, value } = response;
  if (ok === false && isOneOf(['invalid-request', 'workspace-not-found'] as const, code)) {
    return { ok, code };
  }
  if (ok !== true || !isRecord(value)) return unavailable;
  const { workspace, projectRoot, promptDirectory, skillsTruncated } = value;
  if (!isText(workspace) || !isText(projectRoot) || !isText(promptDirectory)) return unavailable;
  const agents = parseEach(value.agents, parseFile);
  const skills = parseEach(value.skills, parseSkill);
  const customers = parseEach(value.customers, parseCustomer);
  const prompt = value.prompt === null ? null : parseFile(value.prompt);
  if (!agents || !skills || !customers || prompt === undefined) return unavailable;
  if (typeof skillsTruncated !== 'boolean') return unavailable;
  return {
    ok,
    value: {
      workspace,
      projectRoot,
      agents,
      skills,
      skillsTruncated,
      promptDirectory,
      prompt,
      customers,
    },
  };
}

function parseRevealResult(response: unknown): RevealResult {
  const { ok, code } = isRecord(response) ? response : {};
  if (ok === true) return { ok };
  const codes = ['invalid-request', 'workspace-not-found', 'not-listed'] as const;
  return { ok: false, code: isOneOf(codes, code) ? code : 'unavailable' };
}

function parseFile(value: unknown): CurrentWorkspaceFile | undefined {
  if (!isRecord(value)) return undefined;
  const { path, relative, text, truncated } = value;
  if (!isText(path) || !isText(relative) || !isText(text)) return undefined;
  return typeof truncated === 'boolean' ? { path, relative, text, truncated } : undefined;
}

function parseSkill(value: unknown): WorkspaceSkillFile | undefined {
  const file = parseFile(value);
  if (!file || !isRecord(value)) return undefined;
  const { entry, root, name, description } = value;
  const problems = parseEach(value.problems ?? [], parseProblem);
  if (!isText(entry) || !isText(root) || !problems) return undefined;
  return {
    ...file,
    entry,
    root,
    ...(isText(name) && { name }),
    ...(isText(description) && { description }),
    ...(problems.length > 0 && { problems }),
  };
}

function parseProblem(value: unknown): SkillProblem | undefined {
  if (!isRecord(value) || !isOneOf(SKILL_PROBLEM_CODES, value.code)) return undefined;
  const { code, detail } = value;
  return { code, ...(isText(detail) && { detail }) };
}

function parseCustomer(value: unknown): CustomerNote | undefined {
  const file = parseFile(value);
  if (!file || !isRecord(value) || !isText(value.customer)) return undefined;
  return { customer: value.customer, ...file };
}
