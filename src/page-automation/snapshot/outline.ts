import type { Protocol } from 'devtools-protocol';
import { isOneOf } from '../../common/records.ts';
import { accessibleNameOf, nameOrTitleOf, READABLE, textOf } from '../accessible-name.ts';
import type { PageSecrets } from '../secrets/find-secrets.ts';
import type { ClickableElement } from './clickable-parts.ts';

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

/** An element or text with a line of its own. */
interface ListedElement {
  readonly node: Node;
  readonly role: string;
  readonly name: string;
  readonly value: string;
  /** Undefined for plain texts. */
  readonly ref: string | undefined;
  /** Node ID of what the ref stands for. */
  readonly id: number | undefined;
  readonly depth: number;
  readonly inScope: boolean;
  /** The clickable element that this one is, or belongs to. */
  readonly clickable: ClickableElement | undefined;
  readonly note: string;
}

export interface OutlineOptions {
  /** Node ID of the element to which the text is limited. The refs stay the same. */
  readonly scope?: number | undefined;
  /** Added to the line of each frame whose content is not listed. */
  readonly frameNote: string;
  readonly secrets: PageSecrets;
  /** The clickable element around each node inside, by node ID. */
  readonly clickableParts: ReadonlyMap<number, ClickableElement>;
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
  { scope, frameNote, secrets, clickableParts }: OutlineOptions,
): FormattedSnapshot {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const hideSecrets = createSecretFilter(byId, secrets);
  const isSecret = (node: Node) => secrets.fields.has(Number(node.backendDOMNodeId));
  const roots = nodes.filter(({ frameId }) => frameId);
  const rootByDocument = new Map(roots.map((node) => [node.backendDOMNodeId, node]));
  const refs = new Map<string, number>();

  /** Returns the root of what a frame shows, or undefined if the agent must not read it. */
  function contentOf(node: Node): Node | undefined {
    const document = secrets.frames.get(Number(node.backendDOMNodeId));
    return document === undefined ? undefined : rootByDocument.get(document);
  }

  /** Returns undefined for a node without a line. `parent` is its nearest listed ancestor. */
  function describe(node: Node, parent: ListedElement | undefined): ListedElement | undefined {
    const clickable = clickableParts.get(Number(node.backendDOMNodeId));
    // A parent in the same element already has a ref.
    const isOwn = clickable !== undefined && clickable !== parent?.clickable;
    const needsRef = isOwn && isOnlyClickable(node, clickable);
    const role = needsRef ? 'clickable' : roleOf(node);
    if (isNeverListed(node, role)) return undefined;
    const name = hideSecrets(node, needsRef ? nameOrTitleOf(node) : accessibleNameOf(node));
    if (isSkipped(role, name, parent?.name)) return undefined;
    const value = textOf(node.value);
    const id = role === 'StaticText' ? undefined : node.backendDOMNodeId;
    return {
      node,
      role,
      name,
      value: isSecret(node) && value !== '' ? MASK : hideSecrets(node, value),
      ref: id === undefined ? undefined : `e${refs.size + 1}`,
      id,
      depth: parent ? parent.depth + 1 : 0,
      inScope: scope === undefined || id === scope || parent?.inScope === true,
      clickable,
      note: role === 'Iframe' && !contentOf(node) ? ` (${frameNote})` : '',
    };
  }

  const elements: ListedElement[] = [];
  const visited = new Set<Node>();
  const [root] = byId.values();
  // Recursion would overflow the stack on a deeply nested page.
  const steps: [node: Node | undefined, parent: ListedElement | undefined][] = [[root, undefined]];
  for (let step = steps.pop(); step; step = steps.pop()) {
    const [node, parent] = step;
    if (!node || visited.has(node)) continue;
    visited.add(node);
    const element = describe(node, parent);
    if (element) {
      elements.push(element);
      if (element.ref && element.id !== undefined) refs.set(element.ref, element.id);
    }
    steps.push([contentOf(node), element ?? parent]);
    // The text of a field is also a child of it.
    const { childIds = [] } = isSecret(node) ? {} : node;
    for (const id of childIds.toReversed()) steps.push([byId.get(id), element ?? parent]);
  }

  const shown = elements.filter(({ inScope }) => inScope);
  const lines = shown.map((element) => lineOf(element, element.depth - (shown[0]?.depth ?? 0)));
  const what = scope === undefined ? 'the page' : 'this element';
  return {
    text: lines.join('\n') || `- text: "(${what} has no readable content)"`,
    refs,
    found: scope === undefined || shown.length > 0,
  };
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
  const word = textOf(role);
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
function isSkipped(role: string, name: string, parentName = ''): boolean {
  if (role === 'StaticText') return name === '' || name === parentName;
  return name === '' && TRANSPARENT_ROLES.includes(role);
}

/** Returns true for texts, icons and labeled elements, which are no controls for the browser. */
function isOnlyClickable(node: Node, clickable: ClickableElement): boolean {
  const role = roleOf(node);
  if (role === 'StaticText') return READABLE.test(textOf(node.name));
  if (clickable.id !== node.backendDOMNodeId || !TRANSPARENT_ROLES.includes(role)) return false;
  if (clickable.hasControls) return false;
  // An image inside has a line with a ref.
  const isIcon = clickable.hasHand && clickable.texts === 0 && !clickable.hasImage;
  return isIcon || textOf(node.name) !== '' || textOf(node.description) !== '';
}

function lineOf({ node, role, name, value, ref, note }: ListedElement, depth: number): string {
  const indent = '  '.repeat(Math.min(depth, MAX_INDENT));
  if (role === 'StaticText') return `${indent}- text: ${JSON.stringify(name)}`;
  const parts = [
    `${indent}- ${role || 'unknown'}`,
    ...(name ? [JSON.stringify(name)] : []),
    ...statesOf(node.properties),
    ...(ref ? [`[ref=${ref}]`] : []),
  ];
  return parts.join(' ') + (value && value !== name ? `: ${JSON.stringify(value)}` : '') + note;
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
