import { describeWithStack } from '../common/errors.ts';
import type { DesktopWindow } from '../platform/index.ts';
import type { CoreServices } from './core-services.ts';
import { okButton } from './texts.ts';

/** Tells the user that an action of theirs has failed. Resolves when they close the message. */
export async function showProblem(
  { platform, environment, locale }: CoreServices,
  message: string,
  { detail = '', owner }: { readonly detail?: string; readonly owner: DesktopWindow | undefined },
): Promise<void> {
  await platform.dialogs.showMessage(
    {
      title: environment.identity.productName,
      message,
      detail,
      buttons: [okButton[locale()]],
      defaultIndex: 0,
      cancelIndex: 0,
    },
    owner,
  );
}

/** Shows an error for which no other code has a message. */
export function showUnexpectedError(core: CoreServices, error: unknown): void {
  void core.platform.dialogs.showError(...describe(core, error));
}

/** Shows an unexpected error, and quits the app when the user closes the message. */
export function exitWithUnexpectedError(core: CoreServices, error: unknown): void {
  void core.platform.application.fail(...describe(core, error));
}

/** Also logs the error, because support cannot see a closed message box. */
function describe({ environment, log }: CoreServices, error: unknown) {
  const text = describeWithStack(error);
  log(`[desktop] unexpected error: ${text}`);
  return [`${environment.identity.productName} encountered an error`, text] as const;
}
