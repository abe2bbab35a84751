import { isRecord, isText, nonEmptyText } from '../../common/records.ts';
import { type ExtensionCopy, isProfileId } from './status.ts';

export const CHROME_BRIDGE_PROTOCOL = 2;

/** The first message of an extension. */
export interface ExtensionHello {
  readonly protocol: number;
  readonly extensionVersion: string;
  readonly chromeVersion: string;
  /** ID of the Chrome profile, which stays the same. */
  readonly profileId: string;
}

const VERSION = /^\d{1,9}(\.\d{1,9}){0,3}$/;
const isVersion = (value: unknown): value is string => isText(value) && VERSION.test(value);

export function parseExtensionHello(value: unknown): ExtensionHello | undefined {
  if (!isRecord(value) || value.type !== 'hello') return undefined;
  const { protocol, extensionVersion, chromeVersion, profileId } = value;
  if (!Number.isInteger(protocol) || !isVersion(extensionVersion) || !isVersion(chromeVersion)) {
    return undefined;
  }
  if (!isProfileId(profileId)) return undefined;
  return { protocol: Number(protocol), extensionVersion, chromeVersion, profileId };
}

/** Reason for which the app rejects an extension. */
export interface ExtensionRejection {
  readonly reason: 'bad-hello' | 'protocol-mismatch' | 'extension-outdated' | 'busy';
  /** For "busy": the designated profile uses the other copy of the extension. */
  readonly otherCopy?: ExtensionCopy;
}

export const rejected = (rejection: ExtensionRejection, expectedExtensionVersion: string) => ({
  type: 'rejected',
  reason: rejection.reason,
  protocol: CHROME_BRIDGE_PROTOCOL,
  expectedExtensionVersion,
  ...(rejection.otherCopy && { otherCopy: rejection.otherCopy }),
});

export const welcomeMessage = (deskVersion: string) => ({
  type: 'welcome',
  protocol: CHROME_BRIDGE_PROTOCOL,
  deskVersion,
});

export type ExtensionMessage =
  | { readonly type: 'result'; readonly id: number; readonly result: unknown }
  | { readonly type: 'error'; readonly id: number; readonly code: string; readonly message: string }
  | { readonly type: 'event'; readonly name: string; readonly data: unknown }
  /** Sent when the host has dropped a message that is too long for Chrome. */
  | { readonly type: 'host-dropped'; readonly size: number };

export function parseExtensionMessage(value: unknown): ExtensionMessage | undefined {
  if (!isRecord(value)) return undefined;
  const { type, id, error, size } = value;
  if (type === 'response' && typeof id === 'number') {
    if (error === undefined) return { type: 'result', id, result: value.result };
    if (!isRecord(error)) return undefined;
    const message = isText(error.message) ? error.message : '';
    return { type: 'error', id, code: nonEmptyText(error.code) ?? 'extension-error', message };
  }
  const name = nonEmptyText(value.name);
  if (type === 'event' && name !== undefined) return { type, name, data: value.data };
  return type === 'host-dropped' ? { type, size: Number(size) } : undefined;
}
