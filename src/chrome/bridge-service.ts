import { join } from 'node:path';
import { errorClassOf } from '../common/errors.ts';
import type { AgentBrowserLog } from '../page-automation/index.ts';
import type { Platform, SystemName } from '../platform/index.ts';
import { type ChromeBridge, createChromeBridge } from './link/bridge.ts';
import { channelLocation } from './link/channel-location.ts';
import { createDesignationStore } from './link/designation-store.ts';
import { chromeExtensionIds } from './link/extensions.ts';
import { type LocalChannel, startLocalChannel } from './link/local-channel.ts';
import { readExtensionVersion, syncChromeExtension } from './setup/extension-folder.ts';
import { createNativeHostInstaller } from './setup/native-host-installer.ts';
import { evaluateChromePolicy } from './setup/policy.ts';
import { readChromePolicies } from './setup/read-policies.ts';

export interface ChromeBridgeServiceOptions {
  /** Operating system, which determines how native messaging hosts are registered. */
  readonly system: SystemName;
  readonly environment: string;
  readonly userData: string;
  readonly homeDirectory: string;
  readonly userName: string;
  readonly deskVersion: string;
  /** The extension's folder as the app ships it. */
  readonly shippedExtension: string;
  /**
   * The script that Chrome starts, the program that runs it, and the variable that makes the
   * program run a script.
   */
  readonly hostScript: string;
  readonly runtimeExecutable: string;
  readonly runAsScriptSwitch: string;
  readonly runTool: Platform['runTool'];
  readonly log: AgentBrowserLog;
}

export interface ChromeBridgeService {
  readonly bridge: ChromeBridge;
  /** Never rejects. Problems appear in the bridge's status. */
  start(): Promise<void>;
  stop(): Promise<void>;
}

const HOST_NAME = 'zenu.orvane.desk';
/** Returns the name under which Chrome knows the host. Each environment has its own. */
const nativeHostName = (environment: string) =>
  environment === 'production' ? HOST_NAME : `${HOST_NAME}.${environment}`;

/**
 * Creates the connection between the user's Chrome and the app: extension, native messaging host
 * and channel.
 */
export function createChromeBridgeService(
  options: ChromeBridgeServiceOptions,
): ChromeBridgeService {
  const { environment, userData, userName, log } = options;
  const directory = join(userData, 'chrome-bridge');
  const extensionDirectory = join(userData, 'chrome-extension');
  const hostName = nativeHostName(environment);
  const uid = process.getuid?.();
  // The channel depends on the real system, whatever system the app presents.
  const { platform } = process;
  const location = channelLocation({ platform, directory, userName, uid });
  const targets = { extensionIds: chromeExtensionIds, hostName };
  const installation = createNativeHostInstaller({
    ...options,
    ...targets,
    bridgeDirectory: directory,
    tokenFile: location.tokenFile,
  });
  const bridge = createChromeBridge({
    ...targets,
    extensionDirectory,
    extensionVersion: readExtensionVersion(options.shippedExtension),
    deskVersion: options.deskVersion,
    installation,
    readPolicies: async () => evaluateChromePolicy(await readChromePolicies(options), targets),
    designation: createDesignationStore(join(directory, 'designated-profile.json'), log),
    log,
  });
  let channel: Promise<LocalChannel> | undefined;
  let hasStopped = false;

  async function attempt(what: string, step: () => Promise<unknown>): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (error) {
      log(what, errorClassOf(error));
      return false;
    }
  }

  return Object.freeze<ChromeBridgeService>({
    bridge,
    async start() {
      await attempt('could not sync the Chrome extension', () =>
        syncChromeExtension({
          source: options.shippedExtension,
          target: extensionDirectory,
          config: { hostName, environment },
        }),
      );
      await bridge.restore();
      if (hasStopped) return;
      const opening = startLocalChannel({ location, uid, onHost: bridge.acceptHost, log });
      channel = opening;
      const opened = await attempt('the local channel did not open', () => opening);
      if (!opened) bridge.channelFailed();
      await attempt('could not check the Native Messaging host', async () => {
        // Only updates an installed host. The first installation is the user's decision.
        if ((await installation.check()) === 'stale') await installation.install();
      });
      await bridge.refresh();
    },
    async stop() {
      hasStopped = true;
      bridge.closeAll();
      // A channel that is still opening would leave its socket and its secret on the disk.
      const opened = await channel?.catch(() => undefined);
      await opened?.close();
    },
  });
}
