import type { PageRequestRegistry } from '../common/page-channel.ts';
import { isSemver } from '../common/version.ts';
import type { FullInstaller } from './full-installer.ts';
import type { UpdateManager } from './manager.ts';
import { updateRequests } from './page-api.ts';

/**
 * Pattern for versions from pages. Accepts leading zeros, too: no downloaded version matches those.
 */
const UPDATE_VERSION_PATTERN = /^\d{1,9}\.\d{1,9}\.\d{1,9}(?:-[\dA-Za-z.-]{1,64})?$/;

/** Registers the handlers of the pages' update requests. */
export function registerUpdateRequests(options: {
  readonly requests: PageRequestRegistry;
  readonly manager: UpdateManager;
  readonly fullInstaller: FullInstaller;
}): void {
  const { requests, manager, fullInstaller } = options;
  requests.handle(updateRequests.status, manager.status);
  requests.handle(updateRequests.check, (values) => {
    assertNoUpdateArguments(values);
    return manager.checkForUpdates(true);
  });
  requests.handle(updateRequests.install, manager.installDownloadedUpdate);
  requests.handle(updateRequests.dismiss, (values) =>
    manager.dismissDownloadedUpdate(updateVersionArgument(values)),
  );
  requests.handle(updateRequests.openDownloadPage, (values) => {
    assertNoUpdateArguments(values);
    return fullInstaller.openFullInstallerPage();
  });
}

function assertNoUpdateArguments(values: readonly unknown[]): void {
  if (values.length > 0) throw new TypeError('This update action takes no arguments.');
}

function updateVersionArgument(values: readonly unknown[]): string {
  const [version] = values;
  const valid =
    typeof version === 'string' && (UPDATE_VERSION_PATTERN.test(version) || isSemver(version));
  if (values.length === 1 && valid) return version;
  throw new TypeError('This update action takes one version.');
}
