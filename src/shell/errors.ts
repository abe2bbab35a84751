import { describeFully } from '../common/errors.ts';
import type { AppContext } from './context.ts';

type Surroundings = Pick<AppContext, 'platform' | 'environment'>;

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
