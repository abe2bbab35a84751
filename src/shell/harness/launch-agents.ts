import {
  appBundlePathFromExecutable,
  auditLaunchAgents,
  type LaunchAgentFinding,
  type LaunchAgentOptions,
  quarantineAppBundleLaunchAgents,
} from '../../harness/index.ts';
import type { CoreServices } from '../core-services.ts';
import { ravkHomePath } from '../paths.ts';

/**
 * Removes outdated background services of the harness. Does nothing unless the app is installed on
 * macOS.
 */
export async function auditInstalledLaunchAgents(core: CoreServices): Promise<void> {
  const options = installedAgents(core);
  if (!options) return;
  const { findings, failures } = await auditLaunchAgents(options);
  for (const finding of findings) {
    core.log(`[desktop] ${finding.action} the background service ${nameOf(finding)}`);
  }
  for (const failure of failures) core.log(`[desktop] launch agent audit: ${failure}`);
}

/**
 * Stops background services that run programs of the app, before an update replaces these programs.
 * Rejects if one cannot be stopped.
 */
export async function quarantineInstalledLaunchAgentsForUpdate(core: CoreServices): Promise<void> {
  const options = installedAgents(core);
  if (!options) return;
  const { findings, failures } = await quarantineAppBundleLaunchAgents(options);
  for (const finding of findings) {
    core.log(`[desktop] quarantined the background service ${nameOf(finding)} before update`);
  }
  for (const failure of failures) core.log(`[desktop] pre-update launch agent: ${failure}`);
  if (failures.length === 0) return;
  const product = core.environment.identity.productName;
  throw new Error(`Unable to stop background services before replacing ${product}.`);
}

function installedAgents(core: CoreServices): LaunchAgentOptions | undefined {
  const appBundlePath = appBundlePathFromExecutable(core.platform.application.executablePath);
  return appBundlePath === undefined
    ? undefined
    : { ravkHome: ravkHomePath(core), appBundlePath, log: core.log };
}

function nameOf({ label, owner }: LaunchAgentFinding): string {
  return owner === undefined ? label : `${label} installed by ${owner}`;
}
