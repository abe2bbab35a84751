import type { Protocol } from 'devtools-protocol';
import { READABLE } from '../accessible-name.ts';
import { CAPTURED_STYLES, type CapturedDom } from '../capture-dom.ts';

/** An element that reacts to clicks. It may be neither a link nor a button for the browser. */
export interface ClickableElement {
  readonly id: number;
  /** True if the mouse pointer becomes a hand over the element. */
  readonly hasHand: boolean;
  readonly isListening: boolean;
  /** Number of readable texts inside, except those in other clickable elements. */
  texts: number;
  hasImage: boolean;
  /** True if there are other clickable elements inside. */
  hasControls: boolean;
}

/** Tags of controls that react to clicks even if nothing listens to them. */
const CONTROLS = /^(a|button|iframe|input|select|textarea)$/i;
/** Scripts often listen to the whole page. What style sheets draw, such as "::before", has no ref. */
const NEVER_CLICKABLE = /^(#document|html|body|::.*)$/i;

/**
 * Finds elements over which the mouse pointer becomes a hand, or which listen for clicks. Many pages
 * use them in place of links and buttons. Returns the element around each node inside, by node ID.
 */
export function findClickableParts({
  documents,
  strings,
}: CapturedDom): ReadonlyMap<number, ClickableElement> {
  return new Map(documents.flatMap((document) => clickablePartsIn(document, strings)));
}

function clickablePartsIn(
  { nodes, layout }: Protocol.DOMSnapshot.DocumentSnapshot,
  strings: readonly string[],
): readonly [id: number, element: ClickableElement][] {
  const { parentIndex = [], nodeName = [], nodeValue = [], backendNodeId = [] } = nodes;
  const textAt = (index = -1) => strings[index] ?? '';
  const tagOf = (node: number) => textAt(nodeName[node]);
  const withStyle = (name: (typeof CAPTURED_STYLES)[number], value: string) => {
    const index = CAPTURED_STYLES.indexOf(name);
    return layout.nodeIndex.filter((_, place) => textAt(layout.styles[place]?.[index]) === value);
  };

  const rendered = new Set(layout.nodeIndex);
  /** Returns the nearest element with a box. Slots of components, for example, have none. */
  const parentOf = (node: number) => {
    let parent = parentIndex[node] ?? -1;
    while (parent >= 0 && !rendered.has(parent)) parent = parentIndex[parent] ?? -1;
    return parent;
  };
  // Style sheets disable many links this way.
  const inert = new Set(withStyle('pointer-events', 'none'));
  const listening = new Set(nodes.isClickable?.index.filter((node) => !inert.has(node)));
  const hands = new Set(withStyle('cursor', 'pointer').filter((node) => !inert.has(node)));
  const isClickable = (node: number) =>
    listening.has(node) ||
    (hands.has(node) && !hands.has(parentOf(node))) ||
    CONTROLS.test(tagOf(node));

  /** The clickable element around each node. */
  const elements: (ClickableElement | undefined)[] = [];
  const parts: [id: number, element: ClickableElement][] = [];
  // Parents come before their children.
  for (const [node, id] of backendNodeId.entries()) {
    const tag = tagOf(node);
    if (!rendered.has(node) || NEVER_CLICKABLE.test(tag)) continue;
    const around = elements[parentOf(node)];
    let element = around;
    if (tag === '#text') {
      // The user can edit this text.
      if (listening.has(node)) continue;
      if (around && READABLE.test(textAt(nodeValue[node]))) around.texts += 1;
    } else if (isClickable(node)) {
      if (around) around.hasControls = true;
      element = {
        id,
        hasHand: hands.has(node),
        isListening: listening.has(node),
        texts: 0,
        hasImage: false,
        hasControls: false,
      };
    } else if (around && /^(img|svg)$/i.test(tag)) {
      around.hasImage = true;
    }
    elements[node] = element;
    if (element) parts.push([id, element]);
  }
  // Without a hand, an element with several texts may listen for clicks on anything inside.
  return parts.filter(
    ([, { hasHand, isListening, texts }]) => hasHand || (isListening && texts < 2),
  );
}
