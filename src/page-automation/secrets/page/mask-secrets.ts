import type { findSecrets as FindSecrets } from './find-secrets.ts';

declare global {
  /** Set while secrets are masked. */
  var unmaskSecrets: (() => void) | undefined;
}
/** Provided by `pageFunction`. */
declare const findSecrets: typeof FindSecrets;

/** Shows the passwords on the page as dots until `unmaskSecrets` is called. */
export function maskSecrets(...closedNodes: readonly Node[]): void {
  const TIMEOUT_MS = 10_000;
  const PROPERTY = '-webkit-text-security';
  globalThis.unmaskSecrets?.();
  const [fields, , showing] = findSecrets(...closedNodes);
  const styles = [...fields, ...showing].map((element) => (element as HTMLElement).style);
  const before = styles.map((style) => style.getPropertyValue(PROPERTY));
  for (const style of styles) style.setProperty(PROPERTY, 'disc', 'important');
  const unmask = () => {
    clearTimeout(deadline);
    globalThis.unmaskSecrets = undefined;
    for (const [index, style] of styles.entries()) style.setProperty(PROPERTY, before[index] ?? '');
  };
  // If the app loses the connection, the user must still be able to see the password.
  const deadline = setTimeout(unmask, TIMEOUT_MS);
  globalThis.unmaskSecrets = unmask;
}
