import { isText } from '../../common/records.ts';
import type { ExtensionCopy } from './status.ts';

/** The ids of the extension's copies that may connect to the app. */
export interface ChromeExtensionIds {
  /** The id of the copy that ships with the app. */
  readonly offline: string;
  /** The id of the copy in the Chrome Web Store. Undefined until that is published. */
  readonly store?: string;
}

/** Chrome derives this id from the key in the extension's manifest. */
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

/**
 * Returns which copy of the extension has this origin, or undefined for a foreign extension. A
 * missing origin means the copy that ships with the app.
 */
export function findExtensionCopy(
  origin: string | undefined,
  ids: ChromeExtensionIds,
): ExtensionCopy | undefined {
  if (origin === undefined || origin === originOfExtension(ids.offline)) return 'offline';
  return ids.store && origin === originOfExtension(ids.store) ? 'store' : undefined;
}
