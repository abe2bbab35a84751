import {
  appBundlePathFromExecutable,
  auditLaunchAgents,
  type LaunchAgentFinding,
  type LaunchAgentOptions,
  quarantineAppBundleLaunchAgents,
} from '../harness/index.ts';
import type { AppContext } from './context.ts';
import { ravkHomePath } from './preferences.ts';

/** Only an app that is installed on macOS has any. */
export async function auditInstalledLaunchAgents(app: AppContext): Promise<void> {
  const options = installedAgents(app);
  if (!options) return;
  const { findings, failures } = await auditLaunchAgents(options);
  for (const finding of findings) {
    app.log(`[desktop] ${finding.action} the background service ${nameOf(finding)}`);
  }
  for (const failure of failures) app.log(`[desktop] launch agent audit: ${failure}`);
}

/** Rejects when one still runs a program that the update would replace. */
export async function quarantineInstalledLaunchAgentsForUpdate(app: AppContext): Promise<void> {
  const options = installedAgents(app);
  if (!options) return;
  const { findings, failures } = await quarantineAppBundleLaunchAgents(options);
  for (const finding of findings) {
    app.log(`[desktop] quarantined the background service ${nameOf(finding)} before update`);
  }
  for (const failure of failures) app.log(`[desktop] pre-update launch agent: ${failure}`);
  if (failures.length === 0) return;
  const product = app.environment.identity.productName;
  throw new Error(`Unable to stop background services before replacing ${product}.`);
}

function installedAgents(app: AppContext): LaunchAgentOptions | undefined {
  const appBundlePath = appBundlePathFromExecutable(app.platform.application.executablePath);
  return appBundlePath === undefined
    ? undefined
    : { ravkHome: ravkHomePath(app), appBundlePath, log: app.log };
}

function nameOf({ label, owner }: LaunchAgentFinding): string {
  return owner === undefined ? label : `${label} installed by ${owner}`;
}
