import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { describeError } from '../../common/errors.ts';
import { unlessMissing } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { createLaunchAgent, type LaunchAgent, type LaunchAgentFinding } from './agent.ts';
import { openQuarantineFolder } from './quarantine-folder.ts';
import {
  type LaunchAgentRecord,
  referencesAppBundleExecutable,
  safeLabelOf,
  startsTheApp,
} from './record.ts';
import { type RunCommand, runCommand } from './run-command.ts';
import { createLaunchAgentTools } from './tools.ts';

/** An agent that was repaired this often is recreated by something that will not stop. */
const REPAIR_ESCALATION_THRESHOLD = 3;

export interface LaunchAgentOptions {
  readonly ravkHome: string;
  readonly appBundlePath: string;
  readonly log: Log;
  readonly platform?: NodeJS.Platform;
  readonly homeDirectory?: string;
  readonly uid?: number;
  readonly now?: () => Date;
  readonly runCommand?: RunCommand;
}

export interface LaunchAgentReport {
  readonly findings: readonly LaunchAgentFinding[];
  /** A line for each agent with which something went wrong. */
  readonly failures: readonly string[];
}

/**
 * Plugins of the harness may have macOS start scripts in the background. An agent that does so with
 * the app's own executable, but without the switch for scripts, would start the whole app: it is
 * mended, and put away when that fails or does not last. Never rejects.
 */
export async function auditLaunchAgents(options: LaunchAgentOptions): Promise<LaunchAgentReport> {
  const { agents, attempt, report } = await findAgents(options, startsTheApp);
  for (const agent of agents) {
    if (agent.repairs() >= REPAIR_ESCALATION_THRESHOLD) {
      await attempt(agent, 'disable/quarantine', agent.disable, 'after repeated unsafe recreation');
    } else if (!(await attempt(agent, 'repair', agent.repair, 'to run as node'))) {
      await attempt(agent, 'quarantine', agent.quarantine, 'after a failed repair');
    }
  }
  return report;
}

/** Before an update replaces the app's programs, nothing may run them any more. Never rejects. */
export async function quarantineAppBundleLaunchAgents(
  options: LaunchAgentOptions,
): Promise<LaunchAgentReport> {
  const { agents, attempt, report } = await findAgents(options, referencesAppBundleExecutable);
  for (const agent of agents) {
    const why = 'before replacing the application bundle';
    await attempt(agent, 'quarantine', agent.quarantine, why);
  }
  return report;
}

/** The agents that start a program of the app, and a report on what is done to them. */
async function findAgents(
  options: LaunchAgentOptions,
  concerns: (record: LaunchAgentRecord, appBundlePath: string) => boolean,
) {
  const { ravkHome, appBundlePath, log, platform = process.platform } = options;
  const { uid = process.getuid?.(), now = () => new Date() } = options;
  const tools = createLaunchAgentTools(options.runCommand ?? runCommand, uid);
  const recovery = openQuarantineFolder(ravkHome, now);
  const folder = join(options.homeDirectory ?? homedir(), 'Library', 'LaunchAgents');
  const findings: LaunchAgentFinding[] = [];
  const failures: string[] = [];
  const agents: LaunchAgent[] = [];

  async function list(): Promise<readonly string[]> {
    if (platform !== 'darwin') return [];
    try {
      const entries = await unlessMissing(readdir(folder, { withFileTypes: true }));
      return (entries ?? [])
        .filter((entry) => entry.isFile() && entry.name.endsWith('.plist'))
        .map(({ name }) => join(folder, name));
    } catch (error) {
      failures.push(`cannot inspect ${folder}: ${describeError(error)}`);
      return [];
    }
  }

  /** Answers whether the step succeeded. */
  async function attempt(
    { label, plistPath }: LaunchAgent,
    name: string,
    step: () => Promise<LaunchAgentFinding>,
    why: string,
  ): Promise<boolean> {
    try {
      const finding = await step();
      findings.push(finding);
      log(`[launch-agents] ${finding.action} ${label} ${why}`);
      return true;
    } catch (error) {
      failures.push(`${plistPath}: ${name} failed (${describeError(error)})`);
      return false;
    }
  }

  for (const plistPath of await list()) {
    const record = await tools.read(plistPath);
    if (!record || !concerns(record, appBundlePath)) continue;
    const label = safeLabelOf(record);
    if (label === undefined || uid === undefined) {
      failures.push(`${plistPath}: missing a safe LaunchAgent label or user id`);
    } else {
      agents.push(createLaunchAgent({ label, plistPath, record }, tools, recovery));
    }
  }
  return { agents, attempt, report: { findings, failures } };
}
