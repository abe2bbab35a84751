import { secretFields } from './secret-fields.ts';

/** Returns the indexes of the given fields that are not secret, and the secrets that the page shows. */
export function findSecrets(...given: readonly Element[]) {
  const { isSecret, shownTexts } = secretFields(given);
  const ordinary = given.flatMap((field, index) => (isSecret(field) ? [] : [index]));
  return { ordinary, texts: shownTexts() };
}
