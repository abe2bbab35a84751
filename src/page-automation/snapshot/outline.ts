import { isOneOf, isRecord } from '../../common/records.ts';

/** A page as the agent reads it. */
export interface FormattedSnapshot {
  readonly text: string;
  /** All of the page's listed elements, in the text or not: from "e1", "e2" … to the browser's ids. */
  readonly refs: ReadonlyMap<string, number>;
  /** Whether the element was met that the text is limited to. */
  readonly found: boolean;
}

/** These say nothing of an element that has no name. */
const TRANSPARENT_ROLES: readonly string[] = [
  'generic',
  'none',
  'presentation',
  'GenericContainer',
  'LineBreak',
  'Section',
];
const SHOWN_PROPERTIES = [
  'level',
  'checked',
  'pressed',
  'selected',
  'expanded',
  'disabled',
  'required',
  'readonly',
] as const;

/** Else a page of thousands of nested elements would fill the memory with blanks. */
const DEEPEST_INDENT = 200;

interface Step {
  readonly node: Readonly<Record<string, unknown>>;
  readonly depth: number;
  /** Of the nearest element above that is listed. */
  readonly parentName: string;
  readonly inScope: boolean;
}

export interface OutlineOptions {
  /** The id of an element. Only that one's part is written, but the refs stay the same. */
  readonly scope?: number | undefined;
  /** Says on the line of each frame why there is nothing below it. */
  readonly frameNote: string;
  /** The ids of fields whose text the agent must not read. */
  readonly secrets?: ReadonlySet<number>;
}

const HIDDEN_TEXT = '••••••';

/** Returns an outline of the browser's accessibility tree: one line for each element, indented by its depth. */
export function formatAgentSnapshot(
  nodes: readonly unknown[],
  { scope, frameNote, secrets }: OutlineOptions,
): FormattedSnapshot {
  const byId = new Map<unknown, Step['node']>();
  for (const node of nodes) {
    if (isRecord(node) && typeof node.nodeId === 'string') byId.set(node.nodeId, node);
  }
  const visited = new Set<Step['node']>();
  const refs = new Map<string, number>();
  const lines: string[] = [];
  let found = scope === undefined;
  let scopeDepth = 0;

  // A page can be deeper than calls can nest.
  const [root] = byId.values();
  const steps: Step[] = root ? [{ node: root, depth: 0, parentName: '', inScope: found }] : [];
  for (let step = steps.pop(); step; step = steps.pop()) {
    const { node: read } = step;
    const isSecret = secrets?.has(Number(read.backendDOMNodeId)) === true;
    const node = isSecret ? { ...read, value: { value: HIDDEN_TEXT }, childIds: [] } : read;
    if (visited.has(read)) continue;
    visited.add(read);
    let { depth, parentName, inScope } = step;
    const role = roleOf(node);
    const name = isNeverListed(node, role) ? undefined : textOf(node.name);
    if (name !== undefined && !isSkipped(role, name, parentName)) {
      const id = role === 'StaticText' ? undefined : node.backendDOMNodeId;
      const ref = typeof id === 'number' ? `e${refs.size + 1}` : undefined;
      if (ref && typeof id === 'number') refs.set(ref, id);
      if (!found && id === scope) {
        found = true;
        inScope = true;
        scopeDepth = depth;
      }
      if (inScope) {
        const line = role === 'StaticText' ? textLine(name) : elementLine(node, role, name, ref);
        const note = role === 'Iframe' ? ` (${frameNote})` : '';
        lines.push('  '.repeat(Math.min(depth - scopeDepth, DEEPEST_INDENT)) + line + note);
      }
      depth += 1;
      parentName = name;
    }
    const children = Array.isArray(node.childIds) ? node.childIds : [];
    for (let index = children.length - 1; index >= 0; index -= 1) {
      const child = byId.get(children[index]);
      if (child) steps.push({ node: child, depth, parentName, inScope });
    }
  }
  if (lines.length === 0) {
    const what = scope === undefined ? 'the page' : 'this element';
    lines.push(textLine(`(${what} has no readable content)`));
  }
  return { text: lines.join('\n'), refs, found };
}

/** What a person writes in is a text box, also where the page has made it of a mere container. */
function roleOf({ role, properties }: Step['node']): string {
  const word = wordOf(role);
  if (!TRANSPARENT_ROLES.includes(word)) return word;
  // The parts inside can be edited, too, but take no focus.
  return propertyOf(properties, 'editable') && propertyOf(properties, 'focusable') === true
    ? 'textbox'
    : word;
}

function isNeverListed({ ignored }: Step['node'], role: string): boolean {
  return ignored === true || role === 'RootWebArea' || role === 'InlineTextBox';
}

/** Text that only repeats the name of its element is left out too, as in a button. */
function isSkipped(role: string, name: string, parentName: string): boolean {
  if (role === 'StaticText') return name === '' || name === parentName;
  return name === '' && TRANSPARENT_ROLES.includes(role);
}

function textLine(text: string): string {
  return `- text: ${JSON.stringify(text)}`;
}

function elementLine(
  node: Step['node'],
  role: string,
  name: string,
  ref: string | undefined,
): string {
  const value = textOf(node.value);
  const parts = [
    `- ${role || 'unknown'}`,
    ...(name ? [JSON.stringify(name)] : []),
    ...statesOf(node.properties),
    ...(ref ? [`[ref=${ref}]`] : []),
  ];
  return parts.join(' ') + (value && value !== name ? `: ${JSON.stringify(value)}` : '');
}

/** Such as "[level=2]", "[checked]" or "[checked=mixed]". */
function statesOf(properties: unknown): readonly string[] {
  const shown = Array.isArray(properties)
    ? properties.filter(
        (property) => isRecord(property) && isOneOf(SHOWN_PROPERTIES, property.name),
      )
    : [];
  if (shown.length === 0) return [];
  return SHOWN_PROPERTIES.flatMap((name) => {
    const value = propertyOf(shown, name);
    // What can be in between, such as a checkbox, has its state as a word.
    if (value === true || value === 'true') return [`[${name}]`];
    const isTold = value === 'mixed' || (name === 'level' && typeof value === 'number');
    return isTold ? [`[${name}=${value}]`] : [];
  });
}

function propertyOf(properties: unknown, name: string): unknown {
  if (!Array.isArray(properties)) return undefined;
  return axValue(
    properties.find((property) => isRecord(property) && property.name === name)?.value,
  );
}

function axValue(wrapped: unknown): unknown {
  return isRecord(wrapped) ? wrapped.value : undefined;
}

function wordOf(wrapped: unknown): string {
  const value = axValue(wrapped);
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
}

/** With single blanks. */
function textOf(wrapped: unknown): string {
  return wordOf(wrapped).replace(/\s+/g, ' ').trim();
}
