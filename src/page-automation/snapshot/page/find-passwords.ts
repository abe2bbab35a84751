declare global {
  /** The latest result of `findPasswords`. The page's own scripts don't see this variable. */
  var filledPasswords: readonly Element[] | undefined;
}

/**
 * Finds password fields that contain a text, also while the page shows it. Returns their number.
 * `passwordLabel` is the constant of that name.
 */
export function findPasswords(passwordLabel: string): number {
  const passwordFields = globalThis.passwordFields ?? new Map<Element, string>();
  globalThis.passwordFields = passwordFields;

  const fieldsIn = (root: Document | ShadowRoot): readonly HTMLInputElement[] => {
    const components = [...root.querySelectorAll('*')].flatMap(
      ({ shadowRoot }) => shadowRoot ?? [],
    );
    return [...root.querySelectorAll('input'), ...components.flatMap(fieldsIn)];
  };
  const fields = fieldsIn(document);
  for (const field of fields) if (field.type === 'password') passwordFields.set(field, field.value);
  // Some pages show the password in another field, and hide or remove its own.
  const isShown = { opacityProperty: true, visibilityProperty: true };
  const hidden = [...passwordFields].filter(([field]) => !field.checkVisibility(isShown));
  const passwords = new Set(
    hidden.flatMap(([field, text]) => [text, (field as HTMLInputElement).value]),
  );
  const isPassword = new RegExp(passwordLabel, 'iu');
  globalThis.filledPasswords = fields.filter((field) => {
    // Lists of options often have "new-password", only to turn off the browser's suggestions.
    const isList = field.matches('[role=combobox], [readonly]');
    const secret = isList ? /current-password|one-time-code/i : /password|one-time-code/i;
    const names = [
      ...[...(field.labels ?? [])].map(({ textContent }) => textContent),
      field.ariaLabel ?? '',
      field.placeholder,
    ];
    return (
      field.value !== '' &&
      (passwordFields.has(field) ||
        passwords.has(field.value) ||
        secret.test(field.autocomplete) ||
        names.some((name) => name.length < 200 && isPassword.test(name)))
    );
  });
  return globalThis.filledPasswords.length;
}
