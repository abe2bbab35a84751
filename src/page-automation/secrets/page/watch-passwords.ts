import type { secretFields as SecretFields } from './secret-fields.ts';

/** Provided by `pageFunction`. */
declare const secretFields: typeof SecretFields;

/** Remembers the passwords that the user types, also when they correct one that the page shows. */
export function watchPasswords(): void {
  const { remember, typed, isPasswordField } = secretFields();
  /** The password field that is about to change. */
  let edited: Element | undefined;
  const watch = (event: Event) => {
    const [field] = event.composedPath() as [HTMLInputElement];
    const isPassword = event.isTrusted && isPasswordField(field);
    if (event.type === 'beforeinput') {
      edited = isPassword ? field : undefined;
    } else if (isPassword || field === edited) {
      remember(field);
      typed.set(field, field.value);
    }
  };
  const listen = () => {
    addEventListener('beforeinput', watch, true);
    addEventListener('input', watch, true);
  };
  listen();
  // `document.open` removes all listeners, but not this observer.
  new MutationObserver(listen).observe(document, { childList: true });
}
