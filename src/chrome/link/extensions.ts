import { isText } from '../../common/records.ts';
import type { ExtensionCopy } from './status.ts';

/** The copies of our extension that may speak to the app. */
export interface ChromeExtensionIds {
  /** Of the folder that comes with the app. */
  readonly offline: string;
  /** Of the one in Chrome's store, once there is one. */
  readonly store?: string;
}

/** Follows from the key in the extension's manifest. */
const OFFLINE_ID = 'mheijhkhkkeahllnbgpdmaimnpafgkfd';
const STORE_ID: string = 'PENDING-CHROME-WEB-STORE-ID';

export const chromeExtensionIds: ChromeExtensionIds = {
  offline: OFFLINE_ID,
  ...(isExtensionId(STORE_ID) && STORE_ID !== OFFLINE_ID && { store: STORE_ID }),
};

export function isExtensionId(value: unknown): value is string {
  return isText(value) && /^[a-p]{32}$/.test(value);
}

export const chromeWebStoreUrl = (id: string) => `https://chromewebstore.google.com/detail/${id}`;

export const originOfExtension = (id: string) => `chrome-extension://${id}/`;

/** Nothing for a stranger's. A program that does not say who has started it was started by the offline copy. */
export function findExtensionCopy(
  origin: string | undefined,
  ids: ChromeExtensionIds,
): ExtensionCopy | undefined {
  if (origin === undefined || origin === originOfExtension(ids.offline)) return 'offline';
  return ids.store && origin === originOfExtension(ids.store) ? 'store' : undefined;
}
