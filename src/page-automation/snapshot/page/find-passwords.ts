declare global {
  /** The latest result of `findPasswords`. The page's own scripts don't see this variable. */
  var filledPasswords: readonly Element[] | undefined;
}

/** Finds the password fields that hold a text, also while the page shows it, and returns their number. */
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
  globalThis.filledPasswords = fields.filter(
    (field) =>
      field.value !== '' &&
      (passwordFields.has(field) || /password|one-time-code/i.test(field.autocomplete)),
  );
  return globalThis.filledPasswords.length;
}
