import { describeWithStack } from '../common/errors.ts';
import type { DesktopWindow } from '../platform/index.ts';
import type { CoreServices } from './core-services.ts';
import { okButton } from './texts.ts';

/** What the person wanted did not happen. Settles when they have read why. */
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

/** The last resort of everything that happens in the background. */
export function showUnexpectedError(core: CoreServices, error: unknown): void {
  void core.platform.dialogs.showError(...describe(core, error));
}

/** The same for an app that cannot go on: it quits when the person has read why. */
export function exitWithUnexpectedError(core: CoreServices, error: unknown): void {
  void core.platform.application.fail(...describe(core, error));
}

/** The log keeps it for support: the box is closed and gone. */
function describe({ environment, log }: CoreServices, error: unknown) {
  const text = describeWithStack(error);
  log(`[desktop] unexpected error: ${text}`);
  return [`${environment.identity.productName} encountered an error`, text] as const;
}
