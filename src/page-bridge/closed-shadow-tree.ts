import palette from '../common/palette.css' with { type: 'text' };
import overlay from './overlay.css' with { type: 'text' };

/*
 * What the app draws over a page stands in closed trees, which neither the page's styles nor its scripts
 * reach. The scripts could still replace whatever a name leads to, and be handed the elements that way.
 * So each tree is built before they run, and what changes it later is taken here, now.
 */
const setAttribute = methodOf(Element.prototype, 'setAttribute');
const removeAttribute = methodOf(Element.prototype, 'removeAttribute');
const replaceChildren = methodOf(Element.prototype, 'replaceChildren');
const readText = getterOf(Node.prototype, 'textContent');
const readFocused = getterOf(ShadowRoot.prototype, 'activeElement');

export const focus = methodOf(HTMLElement.prototype, 'focus');
export const showModal = methodOf(HTMLDialogElement.prototype, 'showModal');
export const closeDialog = methodOf(HTMLDialogElement.prototype, 'close');

const hosts = new WeakSet<Element>();

/** Whether the app draws in it, where nobody else can look: its box need not be what it covers. */
export const hasClosedShadowTree = (element: Element): boolean => hosts.has(element);

export interface ClosedShadowTree {
  /** The element that the page sees. It stands in no page yet, and is hidden. */
  readonly host: HTMLElement;
  readonly root: ShadowRoot;
}

/** Only while the page begins. */
export function createClosedShadowTree(
  id: string,
  css: string,
  ...children: readonly Node[]
): ClosedShadowTree {
  const host = createElement('div', { id, hidden: true });
  hosts.add(host);
  const root = host.attachShadow({ mode: 'closed' });
  // A page's policy may forbid style elements, and has no say in these.
  root.adoptedStyleSheets = [palette, overlay, css].map((text) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return sheet;
  });
  root.append(...children);
  return { host, root };
}

/** Only while the page begins. */
export function createElement<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]> = {},
  ...children: readonly Node[]
): HTMLElementTagNameMap[Name] {
  const element = Object.assign(document.createElement(name), properties);
  element.append(...children);
  return element;
}

/** Only while the page begins. */
export function createIcon(): SVGElement {
  const icon = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  icon.setAttribute('viewBox', '0 0 20 20');
  icon.setAttribute('aria-hidden', 'true');
  icon.append(document.createElementNS('http://www.w3.org/2000/svg', 'path'));
  return icon;
}

/** Without a value the attribute goes. */
export function toggleAttribute(element: Element, name: string, value: string | undefined): void {
  if (value === undefined) removeAttribute(element, name);
  else setAttribute(element, name, value);
}

export function setVisible(element: Element, shown: boolean): void {
  toggleAttribute(element, 'hidden', shown ? undefined : '');
}

/** Takes the element out of sight when there is no text. One that stays is not read out again. */
export function setText(element: Element, text: string | undefined): void {
  setVisible(element, Boolean(text));
  if (readText(element) !== (text ?? '')) replaceChildren(element, text ?? '');
}

export function focusedElementIn({ root }: ClosedShadowTree): Element | null {
  return readFocused(root);
}

type MethodNames<Target> = {
  [Name in keyof Target]: Target[Name] extends (...values: never[]) => unknown ? Name : never;
}[keyof Target];

function methodOf<Target extends object, Name extends MethodNames<Target>>(
  prototype: Target,
  name: Name,
): Target[Name] extends (...values: infer Values) => infer Result
  ? (target: Target, ...values: Values) => Result
  : never;
function methodOf(prototype: object, name: string) {
  const { apply } = Reflect;
  const method = Reflect.get(prototype, name);
  return (target: object, ...values: readonly unknown[]) => apply(method, target, values);
}

function getterOf<Target extends object, Name extends keyof Target>(
  prototype: Target,
  name: Name,
): (target: Target) => Target[Name];
function getterOf(prototype: object, name: string) {
  const { apply } = Reflect;
  const getter = Object.getOwnPropertyDescriptor(prototype, name)?.get;
  if (!getter) throw new Error(`No ${name}`);
  return (target: object) => apply(getter, target, []);
}
