import { isText, nonEmptyText } from '../../common/records.ts';
import {
  type ActionArguments,
  AGENT_HANDOFF_REASONS,
  AGENT_SNAPSHOT_ACTIONS,
  AGENT_TABLE_ACTIONS,
  badRequest,
  captureInCssPixels,
  type PageAction,
  parseHandoffRequest,
} from '../../page-automation/index.ts';
import type { ChromeOperations } from '../session/operations.ts';
import type { ChromeTabInfo } from '../tab-info.ts';
import type { ChromeTab, ChromeWrites } from '../tabs/chrome-tab.ts';
import type { ChromeTabs } from '../tabs/chrome-tabs.ts';
import { type GroupCall, MAX_CHROME_TABS_PER_SESSION } from '../tabs/tab-groups.ts';
import { AGENT_TEXT_ACTIONS } from '../tabs/text-actions.ts';
import { ChromeToolError } from '../tool-error.ts';
import type { ChromeLook } from './look-client.ts';
import type { ChromeToolName } from './tool-set.ts';

/** The services that a tool call needs. */
export interface ToolCallServices extends ChromeTabs {
  readonly operations: ChromeOperations;
  readonly writes: ChromeWrites;
  readonly look: ChromeLook;
}

type ToolCall = (
  chrome: ToolCallServices,
  call: GroupCall,
  values: ActionArguments,
) => Promise<object>;

const MAX_URL = 8192;
const MAX_QUESTION = 2000;
const MAX_ELEMENT = 300;
const LOOK_MAX_BYTES = 2 * 1024 * 1024;
/** Replaces the address and title of a blocked tab. */
const BLOCKED_TAB = {
  url: '',
  title: '被禁止的网站 (a website the user blocked; its address and title are hidden)',
  blocked: true,
};

/** The implementation of each tool. */
export const TOOL_IMPLEMENTATIONS: Readonly<Record<ChromeToolName, ToolCall>> = {
  async tabs_context(chrome, call, { createIfEmpty }) {
    const { groups } = chrome;
    let tabs = await groups.list(call);
    if (tabs.length === 0 && createIfEmpty === true) {
      await groups.open(call);
      tabs = await groups.list(call);
    }
    const shown = await Promise.all(tabs.map((tab) => shownTab(chrome, call, tab)));
    return { tabs: shown, max: MAX_CHROME_TABS_PER_SESSION };
  },

  async tabs_create({ addresses, groups, navigate }, call, values) {
    const url = optionalText('url', values.url, MAX_URL);
    if (url !== undefined) {
      // Check the address before opening a tab, which would stay empty if the address is refused.
      const logContext = { sessionId: call.group.sessionId, tabId: -1 };
      addresses.assertTarget(logContext, url);
      await addresses.assertReadable(logContext, url);
    }
    await groups.list(call);
    const tab = await groups.open(call);
    return url === undefined ? pageOf(tab) : navigate(tab, url, call.signal);
  },

  async tabs_close({ groups }, call, { tabId }) {
    await groups.close(call, tabId);
    return { closed: tabId, remaining: call.group.tabs.size };
  },

  async navigate({ groups, navigate }, call, { url, tabId }) {
    if (!isText(url) || url === '' || url.length > MAX_URL) {
      throw badRequest('url must be an absolute http(s) URL, or "back" / "forward"');
    }
    const tab = (await groups.choose(call, tabId)) ?? (await groups.open(call));
    return navigate(tab, url, call.signal);
  },

  read_page: reading(AGENT_SNAPSHOT_ACTIONS.snapshot, ({ ref_id: ref, cursor }) => ({
    ref,
    cursor,
  })),
  find: reading(AGENT_TEXT_ACTIONS.find),
  get_page_text: reading(AGENT_TEXT_ACTIONS.page_text),
  list_tables: reading(AGENT_TABLE_ACTIONS.list_tables),
  read_table: reading(AGENT_TABLE_ACTIONS.read_table),

  async look(chrome, call, values) {
    const { host, look } = chrome;
    const { signal } = call;
    const question = optionalText('question', values.question, MAX_QUESTION);
    const element = optionalText('element', values.element, MAX_ELEMENT);
    const ref = nonEmptyText(values.ref_id);
    if (ref === undefined && values.ref_id !== undefined) {
      throw badRequest('ref_id must be an element ref from the latest read_page');
    }
    const tab = await readableTab(chrome, call, values);
    await look.choose(signal);
    const options = { type: 'jpeg', maxBytes: LOOK_MAX_BYTES, ref };
    const capture = await host.withoutOverlay(tab, signal, () =>
      captureInCssPixels({ host, tab, signal }, options),
    );
    const request = {
      ...(question && { question }),
      ...(element && { element }),
      ...(ref && { ref }),
    };
    const seen = await look.describe(capture, request, signal);
    return { tabId: tab.tabId, ...seen, ...(ref && { ref }) };
  },

  computer: writing('computer'),
  form_input: writing('formInput'),
  file_upload: writing('fileUpload'),

  async request_handoff(chrome, call, { reason, details, tabId }) {
    const { groups, host, operations } = chrome;
    const { group, signal } = call;
    const request = parseHandoffRequest(reason, details);
    if (!request) throw badRequest(`reason must be one of ${AGENT_HANDOFF_REASONS.join(', ')}`);
    const tab = await ownTab(chrome, call, { tabId });
    await host.focusTab(tab, signal);
    await operations.handoff(group.sessionId, request, signal);
    // The user may have closed the tab, or Chrome.
    await groups.list(call);
    const after = group.tabs.get(tab.tabId);
    if (!after) throw groups.notInGroup(group.sessionId, tab.tabId);
    after.refs = new Map();
    return pageOf(after);
  },
};

function reading(
  action: PageAction,
  argumentsOf: (values: ActionArguments) => ActionArguments = (values) => values,
): ToolCall {
  return async (chrome, call, values) => {
    const tab = await readableTab(chrome, call, values);
    const read = await action({ host: chrome.host, tab, signal: call.signal }, argumentsOf(values));
    return { tabId: tab.tabId, ...read };
  };
}

function writing(write: keyof ChromeWrites): ToolCall {
  return async (chrome, call, values) => {
    const tab = await ownTab(chrome, call, values);
    return chrome.writes[write](tab, call.caller, values, call.signal);
  };
}

async function ownTab(
  { groups }: ToolCallServices,
  call: GroupCall,
  { tabId }: ActionArguments,
): Promise<ChromeTab> {
  const tab = await groups.choose(call, tabId);
  if (tab) return tab;
  throw new ChromeToolError(
    'no-tab',
    'this session has no Chrome tab yet. Open a page with navigate first.',
  );
}

async function readableTab(
  chrome: ToolCallServices,
  call: GroupCall,
  values: ActionArguments,
): Promise<ChromeTab> {
  const tab = await ownTab(chrome, call, values);
  await chrome.host.assertReadable(tab, tab.url);
  return tab;
}

async function shownTab(
  { addresses }: ToolCallServices,
  { group }: GroupCall,
  { tabId, url, title, blocked }: ChromeTabInfo,
): Promise<object> {
  const logContext = { sessionId: group.sessionId, tabId };
  const isBlocked = blocked || (await addresses.refusalFor(url, logContext)) !== undefined;
  const shown = isBlocked ? BLOCKED_TAB : { url, title };
  return { tabId, ...shown, current: tabId === group.current };
}

function pageOf({ tabId, url, title }: ChromeTab) {
  return { tabId, url, title };
}

function optionalText(name: string, value: unknown, longest: number): string | undefined {
  if (value === undefined) return undefined;
  if (!isText(value) || value.length > longest) {
    throw badRequest(`${name} must be text of at most ${longest} characters`);
  }
  return value.trim() || undefined;
}
