import type { BridgeTool } from '../../harness/index.ts';
import { AGENT_HANDOFF_REASONS } from '../../page-automation/index.ts';
import { COMPUTER_ACTIONS } from '../writing/computer.ts';

type Schema = Readonly<Record<string, unknown>>;

const text = (description: string): Schema => ({ type: 'string', description });
const whole = (description: string): Schema => ({ type: 'integer', description });
const oneOf = (words: readonly string[], description?: string): Schema => ({
  type: 'string',
  enum: words,
  ...(description && { description }),
});

const TAB_ID = whole('Tab id from tabs_context. Defaults to the tab this session used last.');

const HIGH_RISK = {
  highRisk: {
    type: 'boolean',
    description:
      "Set true when this action is hard to undo or changes business records — deleting, approving, submitting, ordering, paying, voiding, publishing and the like — even if the element's text does not say so. The user is then asked to confirm it first.",
  },
  impact: text(
    "With highRisk: which records or data the action affects, one short sentence in the user's language, shown in the confirmation.",
  ),
};

const CONFIRMATION_NOTE =
  "Writes follow the user's website rules (a site set to read-only or blocked refuses them; on a site with no rule the user is asked first) and high-risk actions (form submits, names such as 删除/审批/提交, or highRisk: true) wait for the user's confirmation in Chrome or Orvane AI. user-denied and not-confirmed mean nothing was done.";

/** The tools for the user's Chrome, as the model sees them. */
export const CHROME_TOOLS = [
  tool(
    'tabs_context',
    "List the tabs of this session's tab group in the user's Chrome: the only tabs you may use. Call it first in a conversation. With createIfEmpty, opens a blank tab when there is none.",
    {
      createIfEmpty: {
        type: 'boolean',
        description: 'Open a blank tab in the group when it has none.',
      },
    },
  ),
  tool(
    'tabs_create',
    "Open a new tab in this session's Chrome tab group (at most 4 tabs per session), optionally at a URL.",
    { url: text('Absolute http(s) URL to open in the new tab.') },
  ),
  tool(
    'tabs_close',
    "Close a tab you opened in this session's Chrome tab group. The user's own tabs (the page the conversation started on, tabs they dragged into the group) cannot be closed: leave them open.",
    { tabId: whole('Tab id from tabs_context.') },
    ['tabId'],
  ),
  tool(
    'navigate',
    'Open an http(s) URL in a tab of this session\'s Chrome tab group, or go "back" / "forward" in its history. The tab shares the user\'s own Chrome sign-ins. Opens a tab when the session has none.',
    { url: text('Absolute http(s) URL, or "back" or "forward".'), tabId: TAB_ID },
    ['url'],
  ),
  tool(
    'read_page',
    "Read the page as an accessibility tree with element refs such as [ref=e5] (valid until the next read_page or navigation). A long page comes in parts: when the answer gives a cursor, call read_page with it for the next part. Pass ref_id to read only one element's subtree.",
    {
      tabId: TAB_ID,
      ref_id: text('Ref of an element from the latest read_page, to read only its subtree.'),
      cursor: text('The cursor a previous read_page returned, to read the next part.'),
    },
  ),
  tool(
    'find',
    'Find elements on the page whose text, role or name contain all the given words; returns their accessibility-tree lines with refs.',
    { query: text('Words to look for, such as "search button" or "订单号".'), tabId: TAB_ID },
    ['query'],
  ),
  tool(
    'get_page_text',
    "Get the page's readable text (its main content when it has a main region) as plain text, a part at a time. For tables and controls prefer read_table and read_page.",
    {
      tabId: TAB_ID,
      offset: whole('Character offset to continue at, from the previous answer.'),
    },
  ),
  tool(
    'list_tables',
    'List the data tables on the page (HTML tables and ARIA grids) with their size and column names. Read one with read_table.',
    { tabId: TAB_ID },
  ),
  tool(
    'read_table',
    'Read a table a page of rows at a time: column names, rows and the total row count. Keep calling with the offset it gives until no rows are left, instead of scrolling and re-reading.',
    {
      tabId: TAB_ID,
      ref: text(
        'Table ref from list_tables (t1), or an element ref from read_page. Optional when the page has one table.',
      ),
      offset: whole('First data row to read (0-based); the previous answer gives the next one.'),
      limit: whole('Rows to read, 1 to 200.'),
    },
  ),
  tool(
    'look',
    'Look at the visible part of the page, or at one element, with a vision model and get a text description. Only for what read_page cannot read: charts, images, canvas, pictured text. To look at one chart or picture, pass its ref_id: find it with find (the word "image" or "figure", or words of its caption or alt text) or read_page; text drawn inside a picture cannot be found as page text. Costs credits; ask a precise question.',
    {
      tabId: TAB_ID,
      question: text('What to find out from the picture.'),
      ref_id: text(
        'Ref of an element from the latest read_page or find (an image, figure, canvas or any element), to look at only that element. Without it, the visible part of the page is captured as it is scrolled now.',
      ),
      element: text(
        'Short description of what you look at, passed to the vision model. It does not locate anything: to capture one element, pass ref_id.',
      ),
    },
  ),
  tool(
    'computer',
    `Act on the page with the mouse and keyboard. Prefer a ref from read_page or find over a coordinate. Actions: left_click, right_click, double_click, triple_click (ref, or coordinate [x, y] in screenshot pixels; optional modifiers such as "shift" or "ctrl+shift"); type (text at the focused element; never passwords); key (text: space-separated keys such as "Enter", "Tab Tab Enter", "ctrl+a"; optional repeat); scroll (scroll_direction up/down/left/right, scroll_amount wheel ticks, optional coordinate); scroll_to (ref); hover (ref or coordinate); screenshot (the visible page as an image, in the same pixels coordinates use); wait (duration in seconds). ${CONFIRMATION_NOTE} Refs change after a click or key that changes the page: call read_page again.`,
    {
      action: oneOf(COMPUTER_ACTIONS, 'What to do.'),
      ref: text(
        'Element ref from the latest read_page or find, such as e5 (clicks, hover, scroll_to).',
      ),
      coordinate: {
        type: 'array',
        items: { type: 'number' },
        minItems: 2,
        maxItems: 2,
        description:
          '[x, y] pixels from the top left of the visible page, as in a screenshot (clicks, hover, scroll).',
      },
      text: text('type: the text to type. key: the keys to press, separated by spaces.'),
      modifiers: text(
        'Clicks: keys held during the click, such as "shift", "ctrl", "cmd", "ctrl+shift".',
      ),
      repeat: whole('key: press the sequence this many times (at most 100 presses in all).'),
      scroll_direction: oneOf(['up', 'down', 'left', 'right']),
      scroll_amount: whole('scroll: wheel ticks, 1 to 30 (default 3).'),
      duration: { type: 'number', description: 'wait: seconds, 0 to 10.' },
      tabId: TAB_ID,
      ...HIGH_RISK,
    },
    ['action'],
  ),
  tool(
    'form_input',
    `Set a form field by its ref from read_page or find: a text field's value, a select's option (value or label; a list for a multiple select), or a checkbox or radio (true or false). Never a password field. ${CONFIRMATION_NOTE}`,
    {
      ref: text('Ref of the field, such as e7.'),
      value: {
        description: 'The text, number, true/false, or option(s) to set.',
        anyOf: [
          { type: 'string' },
          { type: 'number' },
          { type: 'boolean' },
          { type: 'array', items: { type: 'string' } },
        ],
      },
      tabId: TAB_ID,
      ...HIGH_RISK,
    },
    ['ref', 'value'],
  ),
  tool(
    'file_upload',
    `Choose files for a file field of the page, by the ref of the file input or its upload button. Only files inside this session's workspace folder can be uploaded (absolute paths, or paths relative to the workspace). ${CONFIRMATION_NOTE}`,
    {
      paths: {
        type: 'array',
        items: { type: 'string' },
        description: 'Files to upload, inside the workspace folder.',
      },
      ref: text('Ref of the file input or upload button.'),
      tabId: TAB_ID,
      ...HIGH_RISK,
    },
    ['paths', 'ref'],
  ),
  tool(
    'request_handoff',
    "Ask the user to take this Chrome tab over and wait until they press Continue (继续) in Chrome. Use it when the page needs a sign-in, shows a CAPTCHA or other human verification, or needs the user's own judgement. Never type passwords or verification codes yourself, and never ask for them in the chat. The page is not reloaded: call read_page next and go on from where the user left it.",
    {
      reason: oneOf(
        AGENT_HANDOFF_REASONS,
        'login: the site needs the user to sign in. captcha: a CAPTCHA or other human verification. decision: the user must check or decide something on the page.',
      ),
      details: text(
        'One short sentence for the user, in their language, saying what to do on the page. Shown as plain text; at most 300 characters.',
      ),
      tabId: TAB_ID,
    },
    ['reason'],
  ),
] as const;

export type ChromeToolName = (typeof CHROME_TOOLS)[number]['name'];

export function isChromeToolName(name: string): name is ChromeToolName {
  return CHROME_TOOLS.some((tool) => tool.name === name);
}

/** Creates a tool definition, with its members in the usual order. */
function tool<Name extends string>(
  name: Name,
  description: string,
  properties: Schema,
  required: readonly string[] = [],
): BridgeTool & { readonly name: Name } {
  const inputSchema = {
    type: 'object',
    properties,
    ...(required.length > 0 && { required }),
    additionalProperties: false,
  };
  return { name, description, inputSchema };
}
