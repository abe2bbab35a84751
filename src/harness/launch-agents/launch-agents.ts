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

/**
 * Number of repairs after which an agent is removed, because something keeps installing it again.
 */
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
  /** One line for each agent that could not be handled. */
  readonly failures: readonly string[];
}

/**
 * Repairs launch agents that would start the whole app in the background. Plugins of the harness
 * create such agents when they run a script with the app's own executable, but without the variable
 * for scripts. Removes agents that cannot be repaired or that keep coming back. Never rejects.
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

/**
 * Removes all launch agents that run programs of the app. Call before an update replaces these
 * programs. Never rejects.
 */
export async function quarantineAppBundleLaunchAgents(
  options: LaunchAgentOptions,
): Promise<LaunchAgentReport> {
  const { agents, attempt, report } = await findAgents(options, referencesAppBundleExecutable);
  for (const agent of agents) {
    const reason = 'before replacing the application bundle';
    await attempt(agent, 'quarantine', agent.quarantine, reason);
  }
  return report;
}

/** Returns the agents that match the condition, and a report of what is done to them. */
async function findAgents(
  options: LaunchAgentOptions,
  matches: (record: LaunchAgentRecord, appBundlePath: string) => boolean,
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

  /** Runs a step and adds its result to the report. Returns whether it succeeded. */
  async function attempt(
    { label, plistPath }: LaunchAgent,
    name: string,
    step: () => Promise<LaunchAgentFinding>,
    reason: string,
  ): Promise<boolean> {
    try {
      const finding = await step();
      findings.push(finding);
      log(`[launch-agents] ${finding.action} ${label} ${reason}`);
      return true;
    } catch (error) {
      failures.push(`${plistPath}: ${name} failed (${describeError(error)})`);
      return false;
    }
  }

  for (const plistPath of await list()) {
    const record = await tools.read(plistPath);
    if (!record || !matches(record, appBundlePath)) continue;
    const label = safeLabelOf(record);
    if (label === undefined || uid === undefined) {
      failures.push(`${plistPath}: missing a safe LaunchAgent label or user id`);
    } else {
      agents.push(createLaunchAgent({ label, plistPath, record }, tools, recovery));
    }
  }
  return { agents, attempt, report: { findings, failures } };
}
