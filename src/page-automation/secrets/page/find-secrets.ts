import type { secretFields as SecretFields } from './secret-fields.ts';

/** Provided by `pageFunction`. */
declare const secretFields: typeof SecretFields;

/** Returns the indexes of the given fields that are not secret, and the secrets that the page shows. */
export function findSecrets(...given: readonly Element[]) {
  const { isSecret, shownTexts } = secretFields(given);
  const ordinary = given.flatMap((field, index) =>
    field.isConnected && !isSecret(field) ? [index] : [],
  );
  return { ordinary, texts: shownTexts() };
}
