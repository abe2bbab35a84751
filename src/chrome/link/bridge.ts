import { errorClassOf } from '../../common/errors.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import type { ChromeConnection, ChromeConnectionInfo, ChromeConnections } from '../connection.ts';
import type { DesignationStore } from './designation-store.ts';
import { createExtensionConnection } from './extension-connection.ts';
import { type ChromeExtensionIds, chromeWebStoreUrl, findExtensionCopy } from './extensions.ts';
import type { HostLink } from './host-link.ts';
import {
  CHROME_BRIDGE_PROTOCOL,
  type ExtensionRejection,
  parseExtensionHello,
  rejected,
  welcomeMessage,
} from './messages.ts';
import { createChromeProfiles } from './profiles.ts';
import type {
  ChromeBridgeInstallResult,
  ChromeBridgeProblem,
  ChromeBridgeStatus,
  ChromeBridgeSwitchResult,
  ChromePolicyFinding,
  ExtensionCopy,
} from './status.ts';

/**
 * The state of the program by which Chrome reaches the app. "stale" was installed by an older
 * version.
 */
export type NativeHostCheck = 'installed' | 'missing' | 'stale' | 'unsupported';

export interface NativeHostInstaller {
  check(): Promise<NativeHostCheck>;
  install(): Promise<
    { readonly ok: true } | Extract<ChromeBridgeInstallResult, { readonly ok: false }>
  >;
}

export interface ChromeBridgeOptions {
  readonly extensionIds: ChromeExtensionIds;
  readonly extensionDirectory: string;
  /** The version of the extension that ships with the app. */
  readonly extensionVersion: string;
  readonly hostName: string;
  readonly deskVersion: string;
  readonly installation: NativeHostInstaller;
  readonly readPolicies: () => Promise<readonly ChromePolicyFinding[]>;
  readonly designation: DesignationStore;
  readonly log: AgentBrowserLog;
}

/**
 * Accepts the extension in the user's Chrome, one at a time, and reports the state of the
 * connection.
 */
export interface ChromeBridge extends ChromeConnections {
  /** Call with the link of a native messaging host that has proved that it knows the secret. */
  acceptHost(link: HostLink): void;
  /** Loads the Chrome profile that the user has designated. */
  restore(): Promise<void>;
  switchProfile(profileId: unknown): ChromeBridgeSwitchResult;
  renameProfile(profileId: unknown, name: unknown): ChromeBridgeSwitchResult;
  /**
   * Call when the local channel could not be opened, so that no host can reach the app in this run.
   */
  channelFailed(): void;
  status(): ChromeBridgeStatus;
  /** Reads the registration and the policies from the computer again. */
  refresh(): Promise<ChromeBridgeStatus>;
  install(): Promise<ChromeBridgeInstallResult>;
  onStatusChange(listener: (status: ChromeBridgeStatus) => void): Unsubscribe;
  closeAll(): void;
}

const HELLO_MS = 10_000;
/** Both copies of the extension count as enabled if they have connected within this time. */
const BOTH_COPIES_MS = 120_000;

export function createChromeBridge(options: ChromeBridgeOptions): ChromeBridge {
  const { extensionIds, installation, log } = options;
  const listenerFailed = (kind: string) => (error: unknown) =>
    log(`${kind} listener failed`, errorClassOf(error));
  const statusChanged = createSignal<[ChromeBridgeStatus]>(listenerFailed('status'));
  const connected = createSignal<[ChromeConnection]>(listenerFailed('connection'));

  const profiles = createChromeProfiles(options.designation, log);
  const links = new Set<HostLink>();
  const helloAt = new Map<ExtensionCopy, number>();
  let active: { readonly link: HostLink; readonly connection: ChromeConnection } | undefined;
  let registration: 'missing' | 'installed' | 'unsupported' = 'missing';
  let policy: readonly ChromePolicyFinding[] = [];
  let channelUnavailable = false;
  let outdated = false;
  /** True if another profile was refused since the last connection. */
  let refusedProfile = false;
  let announced = '';

  function status(): ChromeBridgeStatus {
    const { extensionDirectory, hostName } = options;
    const { offline, store } = extensionIds;
    const { designated, others } = profiles;
    const found = problem();
    return {
      state: active
        ? 'connected'
        : registration === 'installed'
          ? 'extension-not-connected'
          : 'host-missing',
      ...(active && { connection: active.connection.info }),
      extensionId: offline,
      ...(store && { storeExtensionId: store, storeUrl: chromeWebStoreUrl(store) }),
      ...(hasBothCopies() && { bothCopies: true }),
      extensionDirectory,
      hostName,
      ...(found && { problem: found }),
      ...(designated && { designated }),
      ...(others.length > 0 && { otherProfiles: others }),
      ...(!active && policy.length > 0 && { policy }),
    };
  }

  function problem(): ChromeBridgeProblem | undefined {
    if (channelUnavailable) return 'channel-unavailable';
    if (!active && policy.length > 0) return 'policy-blocked';
    if (!active && outdated) return 'extension-outdated';
    if (!active && refusedProfile) return 'not-designated-profile';
    return registration === 'unsupported' ? 'unsupported-platform' : undefined;
  }

  function hasBothCopies(): boolean {
    return helloAt.size === 2 && Date.now() - Math.min(...helloAt.values()) <= BOTH_COPIES_MS;
  }

  function announce(): void {
    const present = status();
    const text = JSON.stringify(present);
    if (text === announced) return;
    announced = text;
    statusChanged.emit(present);
  }

  function acceptHost(link: HostLink): void {
    links.add(link);
    const timer = setTimeout(() => {
      log('the extension did not say hello in time');
      link.close();
    }, HELLO_MS);
    const stopListening = link.onMessage((message) => {
      clearTimeout(timer);
      stopListening();
      handleHello(link, message);
    });
    link.onClose(() => {
      clearTimeout(timer);
      links.delete(link);
      if (active?.link === link) {
        active = undefined;
        log('the Chrome extension disconnected');
      }
      announce();
    });
  }

  function handleHello(link: HostLink, message: unknown): void {
    const verdict = judge(message, link.callerOrigin);
    if (!('reason' in verdict)) {
      take(link, verdict);
      return;
    }
    link.send(rejected(verdict, options.extensionVersion));
    link.close();
    announce();
  }

  /** Returns the facts of the connection, or the reason to reject the extension. */
  function judge(
    message: unknown,
    origin: string | undefined,
  ): ChromeConnectionInfo | ExtensionRejection {
    const hello = parseExtensionHello(message);
    if (!hello) {
      log('the first message was not a valid hello');
      return { reason: 'bad-hello' };
    }
    const copy = findExtensionCopy(origin, extensionIds);
    if (!copy) {
      log("refused an extension that is not Orvane AI's");
      return { reason: 'bad-hello' };
    }
    const { protocol, chromeVersion, extensionVersion, profileId } = hello;
    helloAt.set(copy, Date.now());
    if (protocol !== CHROME_BRIDGE_PROTOCOL) {
      log(`extension protocol ${protocol}, Desk speaks ${CHROME_BRIDGE_PROTOCOL}`);
      outdated = true;
      return { reason: 'protocol-mismatch' };
    }
    // Chrome updates the store's copy itself.
    if (copy === 'offline' && extensionVersion !== options.extensionVersion) {
      log(`extension ${extensionVersion}, Desk ships ${options.extensionVersion}`);
      outdated = true;
      return { reason: 'extension-outdated' };
    }
    if (!profiles.admit(profileId, copy)) {
      refusedProfile = true;
      const otherCopy = profiles.designated?.copy ?? 'offline';
      return { reason: 'busy', ...(otherCopy !== copy && { otherCopy }) };
    }
    return { chromeVersion, extensionVersion, profileId, copy };
  }

  function take(link: HostLink, info: ChromeConnectionInfo): void {
    const { chromeVersion, extensionVersion, copy } = info;
    if (active) {
      log('the designated Chrome profile connected again; replacing its old link');
      const { link: old } = active;
      active = undefined;
      old.close();
    }
    const connection = createExtensionConnection(link, info, log);
    active = { link, connection };
    outdated = refusedProfile = false;
    if (registration === 'missing') registration = 'installed';
    link.send(welcomeMessage(options.deskVersion));
    log(`Chrome ${chromeVersion} connected; extension=${extensionVersion} copy=${copy}`);
    announce();
    connected.emit(connection);
  }

  async function refresh(): Promise<ChromeBridgeStatus> {
    const [found, findings] = await Promise.all([
      installation.check().catch((error): NativeHostCheck => {
        log('could not read the Native Messaging registration', errorClassOf(error));
        return 'missing';
      }),
      options.readPolicies().catch((error) => {
        log('could not read the Chrome policies', errorClassOf(error));
        return [];
      }),
    ]);
    registration = found === 'stale' ? 'missing' : found;
    policy = findings;
    if (policy.length > 0) {
      const names = policy.map((finding) => finding.policy).join(',');
      log(`Chrome policy blocks browser use; policies=${names}`);
    }
    announce();
    return status();
  }

  return Object.freeze<ChromeBridge>({
    acceptHost,
    async restore() {
      await profiles.restore();
      announce();
    },
    switchProfile(profileId) {
      if (!profiles.switchTo(profileId)) return { ok: false, code: 'unknown-profile' };
      refusedProfile = false;
      active?.link.close();
      announce();
      return { ok: true, status: status() };
    },
    renameProfile(profileId, name) {
      const code = profiles.rename(profileId, name);
      if (code) return { ok: false, code };
      announce();
      return { ok: true, status: status() };
    },
    channelFailed() {
      channelUnavailable = true;
      announce();
    },
    status,
    refresh,
    async install() {
      const result = await installation.install();
      return result.ok ? { ok: true, status: await refresh() } : result;
    },
    onStatusChange: statusChanged.subscribe,
    onConnection: connected.subscribe,
    current: () => active?.connection,
    closeAll() {
      for (const link of links) link.close();
    },
  });
}
