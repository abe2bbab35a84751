import { describeFully } from '../common/errors.ts';
import type { DesktopWindow } from '../platform/index.ts';
import type { AppContext } from './context.ts';
import { harnessLocale } from './preferences.ts';
import { okButton } from './texts.ts';

type Surroundings = Pick<AppContext, 'platform' | 'environment'>;

/** What the person wanted did not happen. Settles when they have read why. */
export async function showProblem(
  { platform, environment }: Surroundings,
  message: string,
  { detail = '', owner }: { readonly detail?: string; readonly owner: DesktopWindow | undefined },
): Promise<void> {
  await platform.dialogs.showMessage(
    {
      title: environment.identity.productName,
      message,
      detail,
      buttons: [okButton[harnessLocale({ platform })]],
      defaultIndex: 0,
      cancelIndex: 0,
    },
    owner,
  );
}

/** The last resort of everything that happens in the background. */
export function showUnexpectedError({ platform, environment }: Surroundings, error: unknown): void {
  void platform.dialogs.showError(...describe(environment, error));
}

/** The same for an app that cannot go on: it quits when the person has read why. */
export function failUnexpectedly({ platform, environment }: Surroundings, error: unknown): void {
  void platform.application.fail(...describe(environment, error));
}

function describe({ identity }: AppContext['environment'], error: unknown) {
  return [`${identity.productName} encountered an error`, describeFully(error)] as const;
}
