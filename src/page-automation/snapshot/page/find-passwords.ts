declare global {
  /** The latest result of `findPasswords`. The page's own scripts don't see this variable. */
  var filledPasswords: readonly Element[] | undefined;
}

/**
 * Finds password fields that contain a text, also while the page shows it. Returns their number.
 */
export function findPasswords(): number {
  const passwordFields = globalThis.passwordFields ?? new WeakSet();
  globalThis.passwordFields = passwordFields;

  const fieldsIn = (root: Document | ShadowRoot): readonly HTMLInputElement[] => {
    const components = [...root.querySelectorAll('*')].flatMap(
      ({ shadowRoot }) => shadowRoot ?? [],
    );
    return [...root.querySelectorAll('input'), ...components.flatMap(fieldsIn)];
  };
  const fields = fieldsIn(document);
  for (const field of fields) if (field.type === 'password') passwordFields.add(field);
  globalThis.filledPasswords = fields.filter((field) => {
    // Lists of options often have "new-password", only to turn off the browser's suggestions.
    const isList = field.matches('[role=combobox], [readonly]');
    const secret = isList ? /current-password|one-time-code/i : /password|one-time-code/i;
    return field.value !== '' && (passwordFields.has(field) || secret.test(field.autocomplete));
  });
  return globalThis.filledPasswords.length;
}
