import palette from '../common/palette.css' with { type: 'text' };
import overlay from './overlay.css' with { type: 'text' };

/*
 * The app's elements above a page are in closed shadow trees, which the page's styles and scripts
 * cannot reach. But scripts can replace global functions, and would get the elements as arguments.
 * So each tree is built before the page's scripts run, and the functions for later changes are
 * saved here.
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

/**
 * Returns true if the element hosts a closed tree of the app. Its own box can be smaller than what
 * the tree covers.
 */
export const hasClosedShadowTree = (element: Element): boolean => hosts.has(element);

export interface ClosedShadowTree {
  /** Element that the page can see. It is hidden, and not in the page yet. */
  readonly host: HTMLElement;
  readonly root: ShadowRoot;
}

/** Call only before the page's own scripts run. */
export function createClosedShadowTree(
  id: string,
  css: string,
  ...children: readonly Node[]
): ClosedShadowTree {
  const host = createElement('div', { id, hidden: true });
  hosts.add(host);
  const root = host.attachShadow({ mode: 'closed' });
  // A page that knows the names of the variables can make their values invalid. Only "--kvw-…" keep
  // their names, because these colors come from the agent's page.
  const prefix = `--${crypto.getRandomValues(new Uint32Array(2)).join('-')}-`;
  // The page's content security policy can forbid style elements, but not these style sheets.
  root.adoptedStyleSheets = [palette, overlay, css].map((text) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text.replace(/--(?!kvw-)(?=[a-z])/g, prefix));
    return sheet;
  });
  root.append(...children);
  return { host, root };
}

/** Call only before the page's own scripts run. */
export function createElement<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]> = {},
  ...children: readonly Node[]
): HTMLElementTagNameMap[Name] {
  const element = Object.assign(document.createElement(name), properties);
  element.append(...children);
  return element;
}

/** Call only before the page's own scripts run. */
export function createIcon(): SVGElement {
  const icon = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  icon.setAttribute('viewBox', '0 0 20 20');
  icon.setAttribute('aria-hidden', 'true');
  icon.append(document.createElementNS('http://www.w3.org/2000/svg', 'path'));
  return icon;
}

/** Sets the attribute, or removes it if the value is undefined. */
export function toggleAttribute(element: Element, name: string, value: string | undefined): void {
  if (value === undefined) removeAttribute(element, name);
  else setAttribute(element, name, value);
}

export function setVisible(element: Element, shown: boolean): void {
  toggleAttribute(element, 'hidden', shown ? undefined : '');
}

/**
 * Sets the text, and hides the element if there is none. Unchanged text is not set again, or screen
 * readers would repeat it.
 */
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
