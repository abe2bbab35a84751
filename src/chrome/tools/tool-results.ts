import { describeError, errorCode } from '../../common/errors.ts';
import { isFiniteNumber, isRecord, isText } from '../../common/records.ts';
import type { ToolCallResult } from '../../harness/index.ts';
import { clip } from '../../page-automation/index.ts';
import { toolErrorCode } from '../tool-error.ts';
import type { ChromeToolName } from './tool-set.ts';

type Result = Readonly<Record<string, unknown>>;

/** Longer addresses are cut. The agent could not open them anyway. */
const MAX_URL_LENGTH = 8192;
const WRITTEN = 'Refs may have changed: call read_page (or find) before the next step.';

/** Describes the result of each tool for the agent. */
const WORDS: Readonly<Record<ChromeToolName, (result: Result) => readonly string[]>> = {
  tabs_context({ tabs, max }) {
    const listed = Array.isArray(tabs) ? tabs.filter(isRecord) : [];
    if (listed.length === 0) {
      return [
        'This session has no tabs in its Chrome tab group yet. Open a page with navigate (or tabs_create).',
      ];
    }
    return [
      `Tabs in this session's Chrome tab group (${listed.length} of at most ${max}):`,
      ...listed.map((tab) => {
        const shown = tab.blocked === true ? `${tab.title}; you may not use it` : describePage(tab);
        return `- tabId ${tab.tabId}${tab.current === true ? ' (current)' : ''}: ${shown}`;
      }),
    ];
  },
  tabs_create: (page) => [`Opened. ${pageLine(page)}`, 'Call read_page to read it.'],
  tabs_close: ({ closed, remaining }) => [
    `Closed tab ${closed}. ${remaining} tab(s) left in this session's group.`,
  ],
  navigate: (page) => [
    textOf(page.note) || 'Navigated.',
    pageLine(page),
    'Call read_page to read the page.',
  ],
  read_page(page) {
    const { ref, parts, part, cursor } = page;
    const isPart = isFiniteNumber(parts) && parts > 1;
    return [
      pageLine(page),
      ...(isPart ? [`Part ${part} of ${parts}${isText(ref) ? ` of element ${ref}` : ''}.`] : []),
      ...(!isPart && isText(ref) ? [`Subtree of element ${ref}.`] : []),
      textOf(page.snapshot) || '(the page has no readable elements)',
      ...(isText(cursor) ? [`More of the page: call read_page with cursor "${cursor}".`] : []),
    ];
  },
  find(page) {
    const matches = Array.isArray(page.matches) ? page.matches.filter(isText) : [];
    const query = JSON.stringify(textOf(page.query));
    if (matches.length === 0) {
      return [
        pageLine(page),
        `Nothing on the page matches ${query}. Try other words, or read the page with read_page.`,
      ];
    }
    const count = isFiniteNumber(page.count) ? page.count : matches.length;
    const shown = count > matches.length ? `; the first ${matches.length}` : '';
    return [
      pageLine(page),
      `${count} element(s) match ${query}${shown}:`,
      ...matches,
      'Refs are those of a fresh read_page.',
    ];
  },
  get_page_text(page) {
    const { nextOffset, total } = page;
    const more = `More text: call get_page_text with offset ${nextOffset} (of ${total} characters).`;
    return [
      pageLine(page),
      textOf(page.text) || '(the page has no text)',
      ...(isFiniteNumber(nextOffset) ? [more] : []),
    ];
  },
  list_tables: (page) => [pageLine(page), textOf(page.text)],
  read_table: (page) => [pageLine(page), textOf(page.text)],
  look({ ref, url, width, height, model, notice, credits, description }) {
    const scope = isText(ref) ? `element ${ref} of` : 'the visible part of';
    return [
      `Looked at ${scope} ${url} (${width}×${height}) with ${model}.`,
      ...(isText(notice) ? [`Note: ${notice}`] : []),
      isFiniteNumber(credits)
        ? `Credits: ${credits} for this look.`
        : "Credits: see the account (AI Gateway did not report this call's charge).",
      ...(isText(ref)
        ? []
        : [
            'This was the whole visible part of the page as it is scrolled now. To look at one chart or picture, pass its ref_id (find "image" or words of its caption, or read_page).',
          ]),
      'What the vision model sees (element refs come only from read_page):',
      textOf(description),
    ];
  },
  request_handoff: (page) => [
    'The user pressed Continue: the tab is yours again.',
    pageLine(page),
    'Call read_page to see the page as the user left it.',
  ],
  computer: describeWrite,
  form_input: describeWrite,
  file_upload: describeWrite,
};

/** Returns the text of a result for the agent. */
export function renderChromeTool(tool: ChromeToolName, result: object): string {
  const page = isRecord(result) ? result : {};
  const notes = Array.isArray(page.notes) ? page.notes.filter(isText) : [];
  return [...WORDS[tool](page), ...notes].join('\n');
}

function describeWrite(page: Result): readonly string[] {
  const { image, width, height, viewport, done } = page;
  if (!isRecord(image)) return [`${textOf(done) || 'Done'}.`, pageLine(page), WRITTEN];
  const view = isRecord(viewport) ? viewport : {};
  const scale =
    view.width === width
      ? ' (coordinates are these pixels)'
      : `; the page is ${view.width}×${view.height}: scale coordinates by ${view.width}/${width}`;
  return [
    `Screenshot of the visible page, ${width}×${height} pixels${scale}. The Orvane AI float bar is not in it.`,
    pageLine(page),
    'If you cannot see the image, use read_page or look instead.',
  ];
}

function pageLine(page: Result): string {
  return `Tab ${page.tabId}: ${describePage(page)}`;
}

/**
 * Returns the title and the address of a page. Both are cut, because a page can make them very
 * long.
 */
function describePage({ title, url }: Result): string {
  const address = textOf(url).slice(0, MAX_URL_LENGTH);
  return `${clip(textOf(title)) || '(no title)'} — ${address || 'about:blank'}`;
}

function textOf(value: unknown): string {
  return isText(value) ? value : '';
}

/**
 * Shared texts name the tools of the built-in browser. They are replaced everywhere, even in a
 * page's own text.
 */
const TOOL_NAME_REPLACEMENTS: readonly (readonly [builtin: RegExp, chrome: string])[] = [
  [/browser_snapshot/g, 'read_page'],
  [/browser_list_tables/g, 'list_tables'],
  [/browser_read_table/g, 'read_table'],
  [/browser_look/g, 'look'],
  [/browser_navigate(?!\w)/g, 'navigate'],
  [/browser_request_handoff/g, 'request_handoff'],
];

function chromeWording(text: string): string {
  return TOOL_NAME_REPLACEMENTS.reduce(
    (worded, [builtin, chrome]) => worded.replace(builtin, chrome),
    text,
  );
}

/** Creates the result of a tool call: a text, and a picture if there is one. */
export function toToolResult(
  text: string,
  { isError = false, image }: { readonly isError?: boolean; readonly image?: unknown } = {},
): ToolCallResult {
  const content: object[] = [{ type: 'text', text: chromeWording(text) }];
  if (isRecord(image) && isText(image.data) && isText(image.mediaType)) {
    content.push({ type: 'image', data: image.data, mimeType: image.mediaType });
  }
  return { content, isError };
}

/** Returns the text of an error for the agent, or undefined for an unexpected error. */
export function chromeToolFailure(error: unknown, cancelled: boolean): string | undefined {
  const errorText = (code: string) => `Error (${code}): ${describeError(error)}`;
  const known = toolErrorCode(error);
  if (known !== undefined) return errorText(known);
  if (cancelled) return 'Error (cancelled): the call was cancelled.';
  const code = errorCode(error);
  return code !== undefined && /^[\w-]{1,64}$/.test(code) ? errorText(code) : undefined;
}
