import type { secretFields as SecretFields } from './secret-fields.ts';

/** Provided by `pageFunction`. */
declare const secretFields: typeof SecretFields;

/**
 * Returns the fields for secrets, and the secrets that the page shows. `closedTrees` are those of
 * closed components.
 */
export function findSecrets(...closedTrees: readonly ShadowRoot[]) {
  const { allSecret, shownTexts } = secretFields(closedTrees);
  return [allSecret(), shownTexts()];
}
