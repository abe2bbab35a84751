import { isCount, isRecord, isText, parseSome } from '../common/records.ts';

/** A tab as the extension describes it. */
export interface ChromeTabInfo {
  readonly tabId: number;
  readonly url: string;
  readonly title: string;
  /** The one in front of its window. */
  readonly active?: boolean;
  /** The person has blocked its site. */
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

/** Removes what a link says about the text to highlight. A page's own address never has it. */
function withoutTextFragment(address: string): string {
  const [page = '', fragment = ''] = address.split(/#(.*)/s);
  const [name = '', ...directives] = fragment.split(':~:');
  return directives.length === 0 ? address : page + (name && `#${name}`);
}

/** Those that can be read, in their order. */
export function parseChromeTabList(value: unknown): readonly ChromeTabInfo[] {
  return isRecord(value) ? parseSome(value.tabs, parseChromeTabInfo) : [];
}
