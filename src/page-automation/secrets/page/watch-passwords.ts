/**
 * Remembers each password field in which the user types. The page may turn it into a text field
 * before the agent looks at it.
 */
export function watchPasswords(): void {
  addEventListener(
    'input',
    (event) => {
      const [field] = event.composedPath();
      if (!(field instanceof HTMLInputElement) || field.type !== 'password') return;
      globalThis.passwordFields ??= new Map();
      const { value, name, placeholder, id } = field;
      globalThis.passwordFields.set(field, { value, name, placeholder, id });
    },
    true,
  );
}
