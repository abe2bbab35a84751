import type { Protocol } from 'devtools-protocol';
import { isOneOf } from '../../common/records.ts';
import type { PageSecrets } from '../secrets/find-secrets.ts';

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

type Node = Protocol.Accessibility.AXNode;

interface OutlineStep {
  readonly node: Node;
  readonly depth: number;
  /** Name of the nearest listed ancestor. */
  readonly parentName: string;
  readonly inScope: boolean;
}

export interface OutlineOptions {
  /** Node ID of the element to which the text is limited. The refs stay the same. */
  readonly scope?: number | undefined;
  /** Added to the line of each frame whose content is not listed. */
  readonly frameNote: string;
  readonly secrets: PageSecrets;
}

const MASK = '••••••';
/** Roles whose name is never the content of the element. */
const LABELED_CONTAINERS = ['alertdialog', 'dialog', 'form', 'group', 'main', 'region'];

/**
 * Formats the browser's accessibility tree as an outline with one line per element, indented by
 * depth.
 */
export function formatAgentSnapshot(
  nodes: readonly Node[],
  { scope, frameNote, secrets }: OutlineOptions,
): FormattedSnapshot {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const hideSecrets = createSecretFilter(byId, secrets);
  const roots = nodes.filter(({ frameId }) => frameId);
  const rootByDocument = new Map(roots.map((node) => [node.backendDOMNodeId, node]));
  const visited = new Set<Node>();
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
    const { node } = step;
    if (visited.has(node)) continue;
    visited.add(node);
    const isSecret = secrets.fields.has(Number(node.backendDOMNodeId));
    const document = secrets.frames.get(Number(node.backendDOMNodeId));
    /** The root of what a frame shows. */
    const framed = document && rootByDocument.get(document);
    let { depth, parentName, inScope } = step;
    const role = roleOf(node);
    const name = isNeverListed(node, role) ? undefined : hideSecrets(node, textOf(node.name));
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
        const given = textOf(node.value);
        const value = isSecret && given !== '' ? MASK : hideSecrets(node, given);
        const element = { node, role, name, value, ref };
        const line = role === 'StaticText' ? textLine(name) : elementLine(element);
        const note = role === 'Iframe' && !framed ? ` (${frameNote})` : '';
        lines.push('  '.repeat(Math.min(depth - scopeDepth, MAX_INDENT)) + line + note);
      }
      depth += 1;
      parentName = name;
    }
    if (framed) steps.push({ node: framed, depth, parentName: '', inScope });
    // The text of a field is also a child of it.
    const { childIds = [] } = isSecret ? {} : node;
    for (const childId of childIds.toReversed()) {
      const child = byId.get(childId);
      if (child) steps.push({ node: child, depth, parentName, inScope });
    }
  }
  if (lines.length === 0) {
    const what = scope === undefined ? 'the page' : 'this element';
    lines.push(textLine(`(${what} has no readable content)`));
  }
  return { text: lines.join('\n'), refs, found };
}

/**
 * Returns a function that masks secrets in the texts of a node. The name of an element, such as a
 * table cell, also contains the texts of fields inside it.
 */
function createSecretFilter(byId: ReadonlyMap<string, Node>, { fields, texts }: PageSecrets) {
  const textsInside = new Map<Node, string[]>();
  // A single digit of a code would also be masked in "Enter the 6-digit code".
  const takesNameFromContent = (node: Node) => !LABELED_CONTAINERS.includes(roleOf(node));
  for (const { backendDOMNodeId, value, parentId } of byId.values()) {
    const text = fields.has(Number(backendDOMNodeId)) ? textOf(value) : '';
    if (text === '') continue;
    for (let above = byId.get(parentId ?? ''); above; above = byId.get(above.parentId ?? '')) {
      if (!takesNameFromContent(above)) continue;
      const inside = textsInside.get(above);
      if (inside) inside.push(text);
      else textsInside.set(above, [text]);
    }
  }
  if (texts.length === 0 && textsInside.size === 0) return (_node: Node, text: string) => text;
  return (node: Node, text: string) =>
    [...texts, ...(textsInside.get(node) ?? [])].reduce(
      (rest, secret) => rest.replaceAll(secret, MASK),
      text,
    );
}

/** Returns the role. An editable container is a text box. */
function roleOf({ role, properties }: Node): string {
  const word = primitiveTextOf(role);
  if (!TRANSPARENT_ROLES.includes(word)) return word;
  // Elements inside an editor are editable, too, but not focusable.
  return propertyOf(properties, 'editable') && propertyOf(properties, 'focusable') === true
    ? 'textbox'
    : word;
}

function isNeverListed({ ignored }: Node, role: string): boolean {
  return ignored || role === 'RootWebArea' || role === 'InlineTextBox';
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

interface ListedElement {
  readonly node: Node;
  readonly role: string;
  readonly name: string;
  readonly value: string;
  readonly ref: string | undefined;
}

function elementLine({ node, role, name, value, ref }: ListedElement): string {
  const parts = [
    `- ${role || 'unknown'}`,
    ...(name ? [JSON.stringify(name)] : []),
    ...statesOf(node.properties),
    ...(ref ? [`[ref=${ref}]`] : []),
  ];
  return parts.join(' ') + (value && value !== name ? `: ${JSON.stringify(value)}` : '');
}

/** Returns states such as "[level=2]", "[checked]" or "[checked=mixed]". */
function statesOf(properties: Node['properties'] = []): readonly string[] {
  const shown = properties.filter(({ name }) => isOneOf(SHOWN_PROPERTIES, name));
  if (shown.length === 0) return [];
  return SHOWN_PROPERTIES.flatMap((name) => {
    const value = propertyOf(shown, name);
    // States with a third value, such as "mixed" for a checkbox, are texts instead of booleans.
    if (value === true || value === 'true') return [`[${name}]`];
    const isShown = value === 'mixed' || (name === 'level' && typeof value === 'number');
    return isShown ? [`[${name}=${value}]`] : [];
  });
}

function propertyOf(properties: Node['properties'], name: string): unknown {
  return properties?.find((property) => property.name === name)?.value.value;
}

function primitiveTextOf(wrapped: Protocol.Accessibility.AXValue | undefined): string {
  const value: unknown = wrapped?.value;
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
}

/** Returns the text with single spaces. */
function textOf(wrapped: Protocol.Accessibility.AXValue | undefined): string {
  return primitiveTextOf(wrapped).replace(/\s+/g, ' ').trim();
}
