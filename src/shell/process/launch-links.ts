import type { SystemName } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import { showUnexpectedError } from '../errors.ts';

/** Whether macOS has started the process as a background service, and nobody asked for the app. */
export function isDaemonLaunch(
  { XPC_SERVICE_NAME: service = '' }: Readonly<Record<string, string | undefined>>,
  system: SystemName,
): boolean {
  return system === 'darwin' && !/^(0?$|application\.)/.test(service);
}

/**
 * Has links of the environment's scheme start the app. They carry no command: whatever one says, it
 * only brings the window forward.
 */
export async function installLaunchProtocol({ platform, environment, log }: AppServices) {
  const { launchProtocol: scheme } = environment.identity;
  const say = (line: string) => log(`[launch-protocol] ${line}`);
  if (findLaunchProtocolLink(process.argv, scheme)) say(`started by a ${scheme}:// link`);
  const refusal = await platform.registerLinkScheme(scheme);
  if (refusal) say(`registering ${scheme}:// threw: ${refusal}`);
  say(`${scheme}:// ${refusal ? 'registration refused by the system' : 'registered'}`);
}

/** The app was started while it runs: by a link, by a person, or by a program that meant another. */
export function followSecondInstances(services: AppServices): void {
  const { platform, environment, window, log } = services;
  const { launchProtocol: scheme } = environment.identity;
  const reportError = (error: unknown) => showUnexpectedError(services, error);

  platform.application.onSecondInstance((commandLine) => {
    if (findLaunchProtocolLink(commandLine, scheme)) {
      log(`[launch-protocol] ${scheme}:// link received (second instance)`);
      window.restoreMainWindow().catch(reportError);
    } else if (isUserInitiatedInstance(commandLine)) {
      window.showAgain().catch(reportError);
    }
  });
}

export function findLaunchProtocolLink(
  [, ...words]: readonly string[],
  scheme: string,
): string | undefined {
  return words.find((word) => word.toLowerCase().startsWith(`${scheme}:`));
}

/** A program that takes the app for a script runtime names its script after the app's directory. */
export function isUserInitiatedInstance([program = '', , first = '']: readonly string[]): boolean {
  return !program.includes('/Contents/Frameworks/') && !/\.[cm]?js$/i.test(first);
}
