import {
  appBundlePathFromExecutable,
  auditLaunchAgents,
  type LaunchAgentFinding,
  type LaunchAgentOptions,
  quarantineAppBundleLaunchAgents,
} from '../../harness/index.ts';
import type { Ground } from '../ground.ts';
import { ravkHomePath } from '../paths.ts';

/** Only an app that is installed on macOS has any. */
export async function auditInstalledLaunchAgents(ground: Ground): Promise<void> {
  const options = installedAgents(ground);
  if (!options) return;
  const { findings, failures } = await auditLaunchAgents(options);
  for (const finding of findings) {
    ground.log(`[desktop] ${finding.action} the background service ${nameOf(finding)}`);
  }
  for (const failure of failures) ground.log(`[desktop] launch agent audit: ${failure}`);
}

/** Rejects when one still runs a program that the update would replace. */
export async function quarantineInstalledLaunchAgentsForUpdate(ground: Ground): Promise<void> {
  const options = installedAgents(ground);
  if (!options) return;
  const { findings, failures } = await quarantineAppBundleLaunchAgents(options);
  for (const finding of findings) {
    ground.log(`[desktop] quarantined the background service ${nameOf(finding)} before update`);
  }
  for (const failure of failures) ground.log(`[desktop] pre-update launch agent: ${failure}`);
  if (failures.length === 0) return;
  const product = ground.environment.identity.productName;
  throw new Error(`Unable to stop background services before replacing ${product}.`);
}

function installedAgents(ground: Ground): LaunchAgentOptions | undefined {
  const appBundlePath = appBundlePathFromExecutable(ground.platform.application.executablePath);
  return appBundlePath === undefined
    ? undefined
    : { ravkHome: ravkHomePath(ground), appBundlePath, log: ground.log };
}

function nameOf({ label, owner }: LaunchAgentFinding): string {
  return owner === undefined ? label : `${label} installed by ${owner}`;
}
