import { describeFully } from '../common/errors.ts';
import type { DesktopWindow } from '../platform/index.ts';
import type { Ground } from './ground.ts';
import { okButton } from './texts.ts';

/** What the person wanted did not happen. Settles when they have read why. */
export async function showProblem(
  { platform, environment, locale }: Ground,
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
export function showUnexpectedError(ground: Ground, error: unknown): void {
  void ground.platform.dialogs.showError(...describe(ground, error));
}

/** The same for an app that cannot go on: it quits when the person has read why. */
export function failUnexpectedly(ground: Ground, error: unknown): void {
  void ground.platform.application.fail(...describe(ground, error));
}

/** The log keeps it for support: the box is closed and gone. */
function describe({ environment, log }: Ground, error: unknown) {
  const text = describeFully(error);
  log(`[desktop] unexpected error: ${text}`);
  return [`${environment.identity.productName} encountered an error`, text] as const;
}
