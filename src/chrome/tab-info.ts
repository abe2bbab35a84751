import { isCount, isRecord, isText, parseSome } from '../common/records.ts';

/** A tab as the extension describes it. */
export interface ChromeTabInfo {
  readonly tabId: number;
  readonly url: string;
  readonly title: string;
  /** True if the tab is the active one of its window. */
  readonly active?: boolean;
  /** True if the user has blocked its site. */
  readonly blocked?: true;
}

export function parseChromeTabInfo(value: unknown): ChromeTabInfo | undefined {
  if (!isRecord(value) || !isCount(value.tabId)) return undefined;
  const { tabId, url, title, active, blocked } = value;
  return {
    tabId,
    url: isText(url) ? withoutTextFragment(url) : '',
    title: isText(title) ? title : '',
    ...(typeof active === 'boolean' && { active }),
    ...(blocked === true && { blocked }),
  };
}

/**
 * Removes the text fragment, which tells the browser what to highlight. The page's own address
 * never contains it.
 */
function withoutTextFragment(address: string): string {
  const [page = '', fragment = ''] = address.split(/#(.*)/s);
  const [name = '', ...directives] = fragment.split(':~:');
  return directives.length === 0 ? address : page + (name && `#${name}`);
}

/** Parses a list of tabs. Leaves out invalid ones. */
export function parseChromeTabList(value: unknown): readonly ChromeTabInfo[] {
  return isRecord(value) ? parseSome(value.tabs, parseChromeTabInfo) : [];
}
