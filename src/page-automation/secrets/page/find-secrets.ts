import type { readableDocument as ReadableDocument } from './readable-document.ts';
import type { secretFields as SecretFields } from './secret-fields.ts';

/** Provided by `pageFunction`. */
declare const readableDocument: typeof ReadableDocument;
declare const secretFields: typeof SecretFields;

/**
 * Returns the fields for secrets, the passwords that the page shows elsewhere, the elements that show
 * them, and the visible frames that were searched, each with its document. `closedNodes` are those in
 * closed components, which cannot be found otherwise.
 */
export function findSecrets(...closedNodes: readonly Node[]) {
  const { remember, passwords, isTextField, isPasswordField, isSecret } = secretFields();
  const roots = [document, ...closedNodes].map((node) => node.getRootNode());
  const trees = new Set(roots as (Document | ShadowRoot)[]);
  const elements: Element[] = [];
  const frames: (readonly [frame: Element, page: Document])[] = [];
  for (const tree of trees) {
    for (const element of tree.querySelectorAll('*')) {
      elements.push(element);
      const { shadowRoot, contentDocument }: Element & Partial<HTMLIFrameElement> = element;
      if (shadowRoot) trees.add(shadowRoot);
      if (contentDocument) trees.add(contentDocument);
      const readable = readableDocument(element);
      if (readable) frames.push([element, readable]);
    }
  }
  elements.filter(isPasswordField).forEach(remember);
  const fields = new Set(elements.filter(isSecret));
  const known = passwords();
  const passwordsIn = (element: Element) => {
    const texts = [...element.childNodes].map(({ nodeValue }) => nodeValue);
    if (isTextField(element)) texts.push(element.value);
    return known.filter((password) => texts.some((text) => text?.includes(password)));
  };
  const others = known.length > 0 ? elements.filter((element) => !fields.has(element)) : [];
  const showing = others.filter((element) => passwordsIn(element).length > 0);
  // All other passwords stay in the page.
  return [[...fields], [...new Set(showing.flatMap(passwordsIn))], showing, frames] as const;
}
