import { isRecord, isText, parseJsonObject } from '../../common/records.ts';
import type { ChromeExtensionIds } from '../link/extensions.ts';
import type { ChromePolicyFinding } from '../link/status.ts';

/** Company policies for Chrome, by Chrome's own names. */
export type ChromePolicies = Readonly<Record<string, unknown>>;

export interface PolicyTargets {
  readonly extensionIds: ChromeExtensionIds;
  readonly hostName: string;
}

/** Returns the policies that block the extension. One usable copy of the extension is enough. */
export function evaluateChromePolicy(
  policies: ChromePolicies,
  { extensionIds, hostName }: PolicyTargets,
): readonly ChromePolicyFinding[] {
  const { offline, store } = extensionIds;
  const everyCopy = blockersOfEveryCopy(policies);
  const offlineCopy = [...blockersOfDeveloperMode(policies), ...blockersOf(policies, offline)];
  const storeCopy = store === undefined ? [] : blockersOf(policies, store);
  const storeIsUsable = store !== undefined && storeCopy.length === 0;
  const noneIsUsable = everyCopy.length > 0 || (!storeIsUsable && offlineCopy.length > 0);
  return distinct([
    ...(noneIsUsable ? [...offlineCopy, ...storeCopy, ...everyCopy] : []),
    ...blockersOfHost(policies, hostName),
  ]);
}

/**
 * Returns policies that forbid developer mode, which is needed to load the copy that ships with the
 * app.
 */
function blockersOfDeveloperMode(policies: ChromePolicies): readonly ChromePolicyFinding[] {
  const own = numberOf(policies.ExtensionDeveloperModeSettings);
  const cause = 'developer-mode';
  if (own === 1) return [{ cause, policy: 'ExtensionDeveloperModeSettings' }];
  const tools = own === undefined && numberOf(policies.DeveloperToolsAvailability) === 2;
  return tools ? [{ cause, policy: 'DeveloperToolsAvailability' }] : [];
}

function blockersOf(policies: ChromePolicies, id: string): readonly ChromePolicyFinding[] {
  const { ExtensionInstallAllowlist, ExtensionInstallBlocklist } = policies;
  const isAllowed = textsOf(ExtensionInstallAllowlist).includes(id);
  const isListed = textsOf(ExtensionInstallBlocklist).some(
    (entry) => entry === '*' || entry === id,
  );
  const settings = settingsOf(policies);
  const isKeptOut = Object.hasOwn(settings, id)
    ? keepsOut(settings[id])
    : !isAllowed && keepsOut(settings['*']);
  const cause = 'extension-blocked';
  return [
    ...(isListed && !isAllowed ? [{ cause, policy: 'ExtensionInstallBlocklist' } as const] : []),
    ...(isKeptOut ? [{ cause, policy: 'ExtensionSettings' } as const] : []),
  ];
}

function keepsOut(entry: unknown): boolean {
  return isRecord(entry) && ['blocked', 'removed'].includes(String(entry.installation_mode));
}

function blockersOfEveryCopy(policies: ChromePolicies): readonly ChromePolicyFinding[] {
  const everybody = settingsOf(policies)['*'];
  const lists = [
    ['ExtensionSettings', isRecord(everybody) ? everybody.allowed_types : undefined],
    ['ExtensionAllowedTypes', policies.ExtensionAllowedTypes],
  ] as const;
  return lists
    .filter(([, types]) => Array.isArray(types) && !types.includes('extension'))
    .map(([policy]) => ({ cause: 'extension-blocked', policy }));
}

/**
 * Returns policies that block the native messaging host, which is registered for the current user
 * only.
 */
function blockersOfHost(
  policies: ChromePolicies,
  hostName: string,
): readonly ChromePolicyFinding[] {
  const { NativeMessagingAllowlist, NativeMessagingBlocklist } = policies;
  const isBlocked =
    !textsOf(NativeMessagingAllowlist).includes(hostName) &&
    textsOf(NativeMessagingBlocklist).some((entry) => entry === '*' || entry === hostName);
  const cause = 'native-messaging-blocked';
  return [
    ...(isBlocked ? [{ cause, policy: 'NativeMessagingBlocklist' } as const] : []),
    ...(numberOf(policies.NativeMessagingUserLevelHosts) === 0
      ? [{ cause, policy: 'NativeMessagingUserLevelHosts' } as const]
      : []),
  ];
}

const textsOf = (value: unknown): readonly string[] =>
  Array.isArray(value) ? value.filter(isText) : [];

function numberOf(value: unknown): number | undefined {
  if (typeof value === 'boolean') return Number(value);
  return typeof value === 'number' ? value : undefined;
}

/** In the registry, this policy is JSON text. */
function settingsOf({ ExtensionSettings }: ChromePolicies): Readonly<Record<string, unknown>> {
  if (isRecord(ExtensionSettings)) return ExtensionSettings;
  return (isText(ExtensionSettings) && parseJsonObject(ExtensionSettings)) || {};
}

function distinct(findings: readonly ChromePolicyFinding[]): readonly ChromePolicyFinding[] {
  const byText = findings.map(
    (finding) => [`${finding.cause} ${finding.policy}`, finding] as const,
  );
  return [...new Map(byText).values()];
}
