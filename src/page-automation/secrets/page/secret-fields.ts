declare global {
  interface Window {
    /** The passwords found so far, by their fields. Scripts of the page cannot access this variable. */
    knownPasswords?: KnownPasswords;
  }
}

interface KnownPasswords {
  /** The text that each field last hid from the user, or what it asked for while it was empty. */
  readonly hidden: WeakMap<Element, string>;
  /** The text that the user last typed into each password field. */
  readonly typed: Map<Element, string>;
}

type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * Decides for both browsers which fields are for passwords and verification codes, and which other
 * texts are passwords. Nothing else decides it. The agent must neither read them nor fill in such
 * fields.
 *
 * The browser hides the text of password fields. A label says less: "Meeting password" is an
 * ordinary field if everybody can read its text.
 */
export function secretFields() {
  const NO_TEXT = 'button checkbox color file hidden image radio range reset submit'.split(' ');
  const CODE_WORDS = [
    /(^|[^a-z])(otp|totp|2fa|mfa)([^a-z]|$)/i,
    /one[-_ ]?time[-_ ]?(code|pass)/i,
    /(verify|verification|sms|auth|authentication|security)[-_ ]?code/i,
    /captcha|验证码|校验码|动态码|动态密码|短信码/i,
  ];
  /** Words, numbers and short texts can be on the page by chance, even if they are a password. */
  const UNMISTAKABLE = /^(?=.*\p{L})(?=.*\P{L}).{6,}$/u;

  // A frame uses the passwords of the page around it, because the search for secrets runs in the top
  // page. In frames of other sites, `frameElement` is null.
  window.knownPasswords ??= (frameElement && parent.knownPasswords) ?? {
    hidden: new WeakMap(),
    typed: new Map(),
  };
  const { hidden, typed } = window.knownPasswords;

  const isTextField = (element: Element): element is TextField =>
    element.matches('input, textarea') && !NO_TEXT.includes((element as TextField).type);

  /** Returns true for password fields, and for other fields whose text the page hides by style. */
  const hidesText = (field: TextField) => {
    if (field.type === 'password') return true;
    const style = getComputedStyle(field);
    // The style of an element that is not part of the page is empty.
    const isHidden = !['', 'none'].includes(style.getPropertyValue('-webkit-text-security'));
    // The fonts with this name show a dot for each letter.
    return isHidden || /text-security/i.test(style.fontFamily);
  };

  const namesOf = (field: TextField) =>
    ['name', 'id', 'aria-label', 'placeholder']
      .map((name) => field.getAttribute(name) ?? '')
      .join(' ');

  /** Returns the text of a field, or what it asks for if it is empty. */
  const contentOf = (field: TextField) => {
    const labels = Array.from(field.labels ?? [], ({ textContent }) => textContent);
    return field.value || [namesOf(field), ...labels].join(' ');
  };

  /**
   * Returns true if the field hides its text, or did so before the page showed it. Many pages reuse
   * the element for their next question, which changes what it contains.
   */
  const isPasswordField = (element: Element): element is TextField =>
    isTextField(element) &&
    // Finding the labels of all fields would take seconds on a page with thousands of them.
    (hidesText(element) || (hidden.has(element) && hidden.get(element) === contentOf(element)));

  /** Call for each password field, because the page may show its text later. */
  const remember = (field: TextField) => hidden.set(field, contentOf(field));

  /** Returns true if the element is a field for a password or a verification code. */
  function isSecret(element: Element): boolean {
    if (isPasswordField(element)) return true;
    // Editors don't count, because their names contain those of channels, such as "#mfa-rollout".
    if (!isTextField(element)) return false;
    // Lists of options often have "new-password", only to turn off the browser's suggestions.
    const isList = element.matches('[role=combobox], [readonly]');
    const purposes = isList ? /current-password|one-time-code/i : /password|one-time-code/i;
    const purpose = element.getAttribute('autocomplete') ?? '';
    return purposes.test(purpose) || CODE_WORDS.some((code) => code.test(namesOf(element)));
  }

  /** Returns the passwords that must be masked wherever the page shows them. */
  const passwords = () => [...typed.values()].filter((text) => UNMISTAKABLE.test(text));

  /** Masks secrets in a text. The name of an element also contains the texts of fields inside it. */
  function hideSecrets(text: string, named?: Element): string {
    const inside = [...(named?.querySelectorAll<TextField>('input, textarea') ?? [])]
      .filter((field) => field.value !== '' && isSecret(field))
      .map(({ value }) => value);
    return [...passwords(), ...inside].reduce(
      (rest, secret) => rest.replaceAll(secret, '••••••'),
      text,
    );
  }

  return { typed, remember, passwords, isTextField, isPasswordField, isSecret, hideSecrets };
}
