import type { PageChannel } from '../../common/page-channel.ts';
import { isOneOf, isRecord, isText, parseEach } from '../../common/records.ts';
import { currentWorkspaceRequests } from './channels.ts';
import {
  type CurrentWorkspaceFile,
  type CurrentWorkspaceResult,
  type CustomerNote,
  type RevealResult,
  SKILL_PROBLEM_CODES,
  type SkillProblem,
  type WorkspaceSkillFile,
} from './records.ts';

/** The page global `ravkCurrentWorkspace`. It never rejects. */
export function createCurrentWorkspaceBridge(channel: PageChannel) {
  return Object.freeze({
    async read(workspaceId: string): Promise<CurrentWorkspaceResult> {
      const request = { workspaceId: String(workspaceId) };
      const answer = channel.request(currentWorkspaceRequests.read, request);
      return parseCurrentWorkspaceResult(await answer.catch(() => undefined));
    },
    async reveal(workspaceId: string, path: string): Promise<RevealResult> {
      const request = { workspaceId: String(workspaceId), path: String(path) };
      const answer = channel.request(currentWorkspaceRequests.reveal, request);
      return parseRevealResult(await answer.catch(() => undefined));
    },
  });
}

/** One entry that is not as it has to be, and there is no answer. */
export function parseCurrentWorkspaceResult(answer: unknown): CurrentWorkspaceResult {
  const unavailable = { ok: false, code: 'unavailable' } as const;
  if (!isRecord(answer)) return unavailable;
  const { ok, code, value } = answer;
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

function parseRevealResult(answer: unknown): RevealResult {
  const { ok, code } = isRecord(answer) ? answer : {};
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
