import type { AppContext } from './context.ts';

/** The last resort of everything that happens in the background. */
export function showUnexpectedError(
  { platform, environment }: Pick<AppContext, 'platform' | 'environment'>,
  error: unknown,
): void {
  const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
  const title = `${environment.identity.productName} encountered an error`;
  void platform.dialogs.showError(title, text);
}
