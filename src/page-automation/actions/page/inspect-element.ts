declare global {
  /**
   * All password fields found so far, with their latest texts. Scripts of the page cannot access
   * this variable.
   */
  var passwordFields: Map<Element, string> | undefined;
}

/**
 * Describes an element: its texts, whether it is for secrets, and whether an action on it would
 * submit a form. `passwordLabel` is the constant of that name.
 */
export function inspectElement(
  this: Element,
  mode: string | undefined,
  controls: string,
  passwordLabel: string,
) {
  /** Gives access to properties without `instanceof`, which fails for elements of other frames. */
  const propertiesOf = (element: Element): Partial<HTMLInputElement> => element;
  const typeOf = (element: Element) => String(propertiesOf(element).type ?? '').toLowerCase();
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
  globalThis.passwordFields ??= new Map();
  const root = element.getRootNode() as Document | ShadowRoot;
  const trees = new Set([root, element.ownerDocument]);
  for (const tree of trees) {
    for (const password of tree.querySelectorAll<HTMLInputElement>('input[type=password i]')) {
      globalThis.passwordFields.set(password, password.value);
    }
    for (const { shadowRoot } of tree.querySelectorAll('*')) if (shadowRoot) trees.add(shadowRoot);
  }

  function takesSecret(): boolean {
    if (isInputOf('password') || globalThis.passwordFields?.has(element)) return true;
    // Other pages show the password in another field, and hide or remove its own.
    const { value, labels: ownLabels } = propertiesOf(element);
    for (const [password, text] of globalThis.passwordFields ?? []) {
      const isShown = password.checkVisibility({ opacityProperty: true, visibilityProperty: true });
      if (value && text === value && !isShown) return true;
    }
    const names = [
      ...[...(ownLabels ?? [])].map(({ textContent }) => textContent),
      element.ariaLabel ?? '',
      element.getAttribute('placeholder') ?? '',
    ];
    const isPassword = new RegExp(passwordLabel, 'iu');
    if (names.some((name) => name.length < 200 && isPassword.test(name))) return true;
    const autocomplete =
      propertiesOf(element).autocomplete || element.getAttribute('autocomplete') || '';
    // Lists of options often have "new-password", only to turn off the browser's suggestions.
    const isList = element.matches('[role=combobox], [readonly]');
    const purpose = isList ? autocomplete.replace(/new-password/i, '') : autocomplete;
    if (/password|one-time-code/i.test(purpose)) return true;
    const labels = ['name', 'id', 'aria-label', 'placeholder']
      .map((name) => element.getAttribute(name) ?? '')
      .join(' ');
    return [
      /(^|[^a-z])(otp|totp|2fa|mfa)([^a-z]|$)/i,
      /one[-_ ]?time[-_ ]?(code|pass)/i,
      /(verify|verification|sms|auth|authentication|security)[-_ ]?code/i,
      /captcha|验证码|校验码|动态码|动态密码|短信码/i,
    ].some((code) => code.test(labels));
  }

  const isSubmitter = (candidate: Element) =>
    candidate.matches('button, input') && ['submit', 'image'].includes(typeOf(candidate));

  function labelOf(control: Element | null | undefined): string {
    if (!control) return '';
    const { ariaLabel, textContent } = control;
    const text = control.matches('input') ? propertiesOf(control).value : textContent;
    return (ariaLabel || text || '').slice(0, 2000);
  }

  const BUTTONS = 'button, input:is([type=submit i], [type=image i], [type=button i])';
  // A click on a label also clicks its button.
  const { control: labelledControl }: Partial<HTMLLabelElement> = element.closest('label') ?? {};
  const labelledButton = labelledControl?.matches(BUTTONS) ? labelledControl : undefined;
  const button = element.closest(BUTTONS) ?? labelledButton;

  function submission(): { readonly submits: boolean; readonly submitter: string } {
    const nothing = { submits: false, submitter: '' };
    if (mode === undefined) return nothing;
    // The content of another site's frame is unknown, so any input could submit a form there.
    const { contentDocument }: Partial<HTMLIFrameElement> = element;
    if (element.matches('iframe, frame') && !contentDocument) return { ...nothing, submits: true };
    if (button && isSubmitter(button) && propertiesOf(button).form) {
      return { submits: true, submitter: labelOf(button) };
    }
    if (mode === 'click' || mode === 'space') return nothing;
    const form = propertiesOf(element).form ?? element.closest('form');
    // Enter also submits a form from checkboxes, sliders and lists with several rows.
    const submitsOnEnter =
      mode === 'ctrl-enter' ||
      element.matches('select[multiple]') ||
      (element.matches('input') && !isButton && !isInputOf('file color'));
    if (!form || !submitsOnEnter) return nothing;
    // A button outside the form can belong to it through its `form` attribute.
    const first = [...root.querySelectorAll('button, input')].find(
      (candidate) => isSubmitter(candidate) && propertiesOf(candidate).form === form,
    );
    return { submits: true, submitter: labelOf(first) };
  }

  // Excludes the options of a list and text that the user has typed.
  const hasReadableText =
    !element.matches('body, input, select, textarea') &&
    !(element as HTMLElement).isContentEditable;
  const { src }: Partial<HTMLIFrameElement> = element.matches('iframe, frame') ? element : {};
  const ownText = hasReadableText ? element.textContent : '';
  const text = isButton ? propertiesOf(element).value : src ? URL.parse(src)?.host : ownText;
  const control = labelledButton ?? element.parentElement?.closest(controls);
  return {
    password: takesSecret(),
    field,
    text: (text ?? '').slice(0, 2000),
    control: labelOf(control),
    ...submission(),
  };
}
