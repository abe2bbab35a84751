declare global {
  /** Every password field that was seen so far. The page's own scripts don't see this variable. */
  var passwordFields: WeakSet<Element> | undefined;
}

/** Whether an element takes a secret, and whether what is about to be done to it would send a form. */
export function inspectElement(this: Element, mode: string | undefined, controls: string) {
  /** By what it has, not by its class: each frame has classes of its own. */
  const partsOf = (element: Element): Partial<HTMLInputElement> => element;
  const typeOf = (element: Element) => String(partsOf(element).type ?? '').toLowerCase();
  const isInputOf = (types: string) => element.matches('input') && types.split(' ').includes(type);

  const element = this;
  const type = typeOf(element);
  const isButton = isInputOf('button submit reset image');
  const field =
    element.matches('input, textarea') &&
    !isButton &&
    !isInputOf('checkbox radio file range color hidden');

  // Many pages turn a password field into a text field to show the password. The field and the
  // button for that may be in different components.
  globalThis.passwordFields ??= new WeakSet();
  const root = element.getRootNode() as Document | ShadowRoot;
  const trees = new Set([root, element.ownerDocument]);
  for (const tree of trees) {
    for (const password of tree.querySelectorAll('input[type=password i]')) {
      globalThis.passwordFields.add(password);
    }
    for (const { shadowRoot } of tree.querySelectorAll('*')) if (shadowRoot) trees.add(shadowRoot);
  }

  function takesSecret(): boolean {
    if (isInputOf('password') || globalThis.passwordFields?.has(element)) return true;
    const autocomplete =
      partsOf(element).autocomplete || element.getAttribute('autocomplete') || '';
    // Where one chooses from a list it only keeps the browser's suggestions away.
    const isList = element.matches('[role=combobox], [readonly]');
    const told = isList ? autocomplete.replace(/new-password/i, '') : autocomplete;
    if (/password|one-time-code/i.test(told)) return true;
    const words = ['name', 'id', 'aria-label', 'placeholder']
      .map((name) => element.getAttribute(name) ?? '')
      .join(' ');
    return [
      /(^|[^a-z])(otp|totp|2fa|mfa)([^a-z]|$)/i,
      /one[-_ ]?time[-_ ]?(code|pass)/i,
      /(verify|verification|sms|auth|authentication|security)[-_ ]?code/i,
      /captcha|验证码|校验码|动态码|动态密码|短信码/i,
    ].some((code) => code.test(words));
  }

  const isSubmitter = (one: Element) =>
    one.matches('button, input') && ['submit', 'image'].includes(typeOf(one));

  function labelOf(control: Element | null | undefined): string {
    if (!control) return '';
    const { ariaLabel, textContent } = control;
    const text = control.matches('input') ? partsOf(control).value : textContent;
    return (ariaLabel || text || '').slice(0, 2000);
  }

  const BUTTONS = 'button, input:is([type=submit i], [type=image i], [type=button i])';
  // A click on a label is one on the button that it names.
  const { control: named }: Partial<HTMLLabelElement> = element.closest('label') ?? {};
  const labelled = named?.matches(BUTTONS) ? named : undefined;
  const button = element.closest(BUTTONS) ?? labelled;

  function submission(): { readonly submits: boolean; readonly submitter: string } {
    const nothing = { submits: false, submitter: '' };
    if (mode === undefined) return nothing;
    // What another site's frame does with a click or a key cannot be seen from here.
    const { contentDocument }: Partial<HTMLIFrameElement> = element;
    if (element.matches('iframe, frame') && !contentDocument) return { ...nothing, submits: true };
    if (button && isSubmitter(button) && partsOf(button).form) {
      return { submits: true, submitter: labelOf(button) };
    }
    if (mode === 'click' || mode === 'space') return nothing;
    const form = partsOf(element).form ?? element.closest('form');
    // Enter sends a form from ticks, sliders and open lists too.
    const sends =
      mode === 'ctrl-enter' ||
      element.matches('select[multiple]') ||
      (element.matches('input') && !isButton && !isInputOf('file color'));
    if (!form || !sends) return nothing;
    // It may lie outside of the form, and still be the form's own.
    const first = [...root.querySelectorAll('button, input')].find(
      (one) => isSubmitter(one) && partsOf(one).form === form,
    );
    return { submits: true, submitter: labelOf(first) };
  }

  // Not a list of choices, and not what somebody has written.
  const isRead =
    !element.matches('body, input, select, textarea') &&
    !(element as HTMLElement).isContentEditable;
  const { src }: Partial<HTMLIFrameElement> = element.matches('iframe, frame') ? element : {};
  const ownText = isRead ? element.textContent : '';
  const text = isButton ? partsOf(element).value : src ? URL.parse(src)?.host : ownText;
  const control = labelled ?? element.parentElement?.closest(controls);
  return {
    password: takesSecret(),
    field,
    text: (text ?? '').slice(0, 2000),
    control: labelOf(control),
    ...submission(),
  };
}
