import type { SystemName } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import { showUnexpectedError } from '../errors.ts';

/**
 * Returns true if macOS started the process as a background service and not because a user opened
 * the app.
 */
export function isDaemonLaunch(
  { XPC_SERVICE_NAME: service = '' }: Readonly<Record<string, string | undefined>>,
  system: SystemName,
): boolean {
  return system === 'darwin' && !/^(0?$|application\.)/.test(service);
}

/**
 * Registers the environment's link scheme with the system. A link carries no command: it only
 * brings the window to the front.
 */
export async function installLaunchProtocol({ platform, environment, log }: AppServices) {
  const { launchProtocol: scheme } = environment.identity;
  const logLine = (line: string) => log(`[launch-protocol] ${line}`);
  if (findLaunchProtocolLink(process.argv, scheme)) logLine(`started by a ${scheme}:// link`);
  const refusal = await platform.registerLinkScheme(scheme);
  if (refusal) logLine(`registering ${scheme}:// threw: ${refusal}`);
  logLine(`${scheme}:// ${refusal ? 'registration refused by the system' : 'registered'}`);
}

/**
 * Brings the window to the front when the app is started again: by a link, by the user, or by a
 * program that takes it for a script runtime.
 */
export function followSecondInstances(services: AppServices): void {
  const { platform, environment, window, log } = services;
  const { launchProtocol: scheme } = environment.identity;

  platform.application.onSecondInstance((commandLine) => {
    const isLink = findLaunchProtocolLink(commandLine, scheme) !== undefined;
    if (isLink) log(`[launch-protocol] ${scheme}:// link received (second instance)`);
    if (isLink || isUserInitiatedInstance(commandLine)) {
      window.restoreMainWindow().catch((error) => showUnexpectedError(services, error));
    }
  });
}

export function findLaunchProtocolLink(
  [, ...args]: readonly string[],
  scheme: string,
): string | undefined {
  return args.find((argument) => argument.toLowerCase().startsWith(`${scheme}:`));
}

/**
 * Returns false for a start by a program that takes the app for a script runtime. It passes a
 * script's name after the app's folder.
 */
export function isUserInitiatedInstance([program = '', , first = '']: readonly string[]): boolean {
  return !program.includes('/Contents/Frameworks/') && !/\.[cm]?js$/i.test(first);
}
