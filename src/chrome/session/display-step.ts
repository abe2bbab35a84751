import { isCount, isText } from '../../common/records.ts';
import { DEFAULT_TABLE_PAGE_ROWS, MAX_TABLE_PAGE_ROWS } from '../../page-automation/index.ts';
import type { ChromeDisplayStep } from '../display.ts';

type Arguments = Readonly<Record<string, unknown>>;

const MAX_DISPLAY_TARGET = 160;

/** Maps tool names to functions that return the tool's target as text for the user. */
const TARGETS: Readonly<Record<string, (values: Arguments) => unknown>> = {
  navigate: ({ url }) => addressForDisplay(url),
  tabs_create: ({ url }) => addressForDisplay(url),
  find: ({ query }) => query,
  look: ({ element, question }) => toDisplayText(element) ?? question,
  read_page: ({ ref_id }) => ref_id,
  read_table: ({ ref }) => ref,
  request_handoff: ({ reason }) => reason,
  computer: ({ action, ref, coordinate }) =>
    [toDisplayText(action), toDisplayText(ref) ?? pointOf(coordinate)].filter(Boolean).join(' '),
  form_input: ({ ref }) => ref,
  file_upload: ({ ref }) => ref,
};

export function displayStep(tool: string, values: Arguments): ChromeDisplayStep {
  const target = Object.hasOwn(TARGETS, tool) ? toDisplayText(TARGETS[tool]?.(values)) : undefined;
  const { offset } = values;
  const rows = tool === 'read_table' ? tableRows(values) : undefined;
  return {
    tool,
    ...(target !== undefined && { target }),
    ...(isCount(offset) && offset > 0 && { offset }),
    ...(rows && { rows }),
  };
}

/** Returns the requested rows, counted from 1. The table may have fewer. */
function tableRows({ offset = 0, limit = DEFAULT_TABLE_PAGE_ROWS }: Arguments) {
  if (!isCount(offset) || !isCount(limit)) return undefined;
  if (limit < 1 || limit > MAX_TABLE_PAGE_ROWS) return undefined;
  return { first: offset + 1, last: offset + limit };
}

/**
 * Returns the text in one line, shortened if necessary. Returns undefined for other values and
 * blank text.
 */
export function toDisplayText(value: unknown): string | undefined {
  const text = isText(value) ? value.replace(/\s+/g, ' ').trim() : '';
  if (text.length <= MAX_DISPLAY_TARGET) return text || undefined;
  return `${text.slice(0, MAX_DISPLAY_TARGET - 1)}…`;
}

/** Leaves out the query and the fragment, which may contain a secret. */
function addressForDisplay(address: unknown): string | undefined {
  if (address === 'back' || address === 'forward') return address;
  const url = isText(address) ? URL.parse(address) : null;
  return url ? url.host + (url.pathname === '/' ? '' : url.pathname) : undefined;
}

function pointOf(coordinate: unknown): string | undefined {
  if (!Array.isArray(coordinate) || coordinate.length !== 2) return undefined;
  const [x, y] = coordinate.map((at) => (Number.isFinite(at) ? Math.round(at) : '?'));
  return `(${x}, ${y})`;
}
