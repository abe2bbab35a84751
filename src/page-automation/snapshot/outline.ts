import { isOneOf, isRecord } from '../../common/records.ts';

/** Outline of a page for the agent. */
export interface FormattedSnapshot {
  readonly text: string;
  /** Maps the refs of all listed elements to node IDs, also of those that are not in the text. */
  readonly refs: ReadonlyMap<string, number>;
  /** False if the text is limited to an element that is not on the page. */
  readonly found: boolean;
}

/** Roles without a meaning of their own. Elements with them are listed only if they have a name. */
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

/** Without a limit, the indentation of thousands of nested elements would fill the memory. */
const MAX_INDENT = 200;

interface OutlineStep {
  readonly node: Readonly<Record<string, unknown>>;
  readonly depth: number;
  /** Name of the nearest listed ancestor. */
  readonly parentName: string;
  readonly inScope: boolean;
}

export interface OutlineOptions {
  /** Node ID of the element to which the text is limited. The refs stay the same. */
  readonly scope?: number | undefined;
  /** Added to the line of each frame, whose content is not listed. */
  readonly frameNote: string;
  /** Node IDs of fields whose text the agent must not read. */
  readonly secrets?: ReadonlySet<number>;
}

const MASKED_VALUE = '••••••';

/**
 * Formats the browser's accessibility tree as an outline with one line per element, indented by
 * depth.
 */
export function formatAgentSnapshot(
  nodes: readonly unknown[],
  { scope, frameNote, secrets }: OutlineOptions,
): FormattedSnapshot {
  const byId = new Map<unknown, OutlineStep['node']>();
  for (const node of nodes) {
    if (isRecord(node) && typeof node.nodeId === 'string') byId.set(node.nodeId, node);
  }
  const visited = new Set<OutlineStep['node']>();
  const refs = new Map<string, number>();
  const lines: string[] = [];
  let found = scope === undefined;
  let scopeDepth = 0;

  // Recursion would overflow the stack on a deeply nested page.
  const [root] = byId.values();
  const steps: OutlineStep[] = root
    ? [{ node: root, depth: 0, parentName: '', inScope: found }]
    : [];
  for (let step = steps.pop(); step; step = steps.pop()) {
    const { node: original } = step;
    const isSecret = secrets?.has(Number(original.backendDOMNodeId)) === true;
    const node = isSecret
      ? { ...original, value: { value: MASKED_VALUE }, childIds: [] }
      : original;
    if (visited.has(original)) continue;
    visited.add(original);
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
        lines.push('  '.repeat(Math.min(depth - scopeDepth, MAX_INDENT)) + line + note);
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

/** Returns the role. An editable container is a text box. */
function roleOf({ role, properties }: OutlineStep['node']): string {
  const word = primitiveTextOf(role);
  if (!TRANSPARENT_ROLES.includes(word)) return word;
  // Elements inside an editor are editable, too, but not focusable.
  return propertyOf(properties, 'editable') && propertyOf(properties, 'focusable') === true
    ? 'textbox'
    : word;
}

function isNeverListed({ ignored }: OutlineStep['node'], role: string): boolean {
  return ignored === true || role === 'RootWebArea' || role === 'InlineTextBox';
}

/**
 * Skips elements without content, and texts that only repeat the name of their parent, as in a
 * button.
 */
function isSkipped(role: string, name: string, parentName: string): boolean {
  if (role === 'StaticText') return name === '' || name === parentName;
  return name === '' && TRANSPARENT_ROLES.includes(role);
}

function textLine(text: string): string {
  return `- text: ${JSON.stringify(text)}`;
}

function elementLine(
  node: OutlineStep['node'],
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

/** Returns states such as "[level=2]", "[checked]" or "[checked=mixed]". */
function statesOf(properties: unknown): readonly string[] {
  const shown = Array.isArray(properties)
    ? properties.filter(
        (property) => isRecord(property) && isOneOf(SHOWN_PROPERTIES, property.name),
      )
    : [];
  if (shown.length === 0) return [];
  return SHOWN_PROPERTIES.flatMap((name) => {
    const value = propertyOf(shown, name);
    // States with a third value, such as "mixed" for a checkbox, are texts instead of booleans.
    if (value === true || value === 'true') return [`[${name}]`];
    const isShown = value === 'mixed' || (name === 'level' && typeof value === 'number');
    return isShown ? [`[${name}=${value}]`] : [];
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

function primitiveTextOf(wrapped: unknown): string {
  const value = axValue(wrapped);
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
}

/** Returns the text with single spaces. */
function textOf(wrapped: unknown): string {
  return primitiveTextOf(wrapped).replace(/\s+/g, ' ').trim();
}
