import type { UpdateEndpoints } from '../common/environment.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { Platform, SystemName } from '../platform/index.ts';
import { errorSummary } from './log.ts';
import { recoveryMessage } from './texts.ts';

/** Lets the user install the whole app by hand when an update fails. */
export interface FullInstaller {
  /** Opens the installer's download in the system browser. Returns whether this succeeded. */
  openFullInstallerPage(): Promise<boolean>;
  /**
   * Shows a message that the update is stuck, and offers the installer. Does nothing while such a
   * message is open.
   */
  showWindowsUpdateRecovery(): Promise<void>;
}

const DOWNLOAD = 1;

export function createFullInstaller(options: {
  /** Undefined if this build does not support updates. */
  readonly endpoints: UpdateEndpoints | undefined;
  readonly system: SystemName;
  readonly locale: () => Language;
  readonly openExternal: Platform['openExternal'];
  readonly showMessage: Platform['dialogs']['showMessage'];
  readonly log: Log;
}): FullInstaller {
  const { endpoints, system, log } = options;
  let asking = false;

  async function openFullInstallerPage(): Promise<boolean> {
    if (!endpoints) return false;
    const url = fullInstallerUrl(endpoints, system);
    try {
      await options.openExternal(url);
    } catch (error) {
      log(`download page: unable to open ${url}: ${errorSummary(error)}`);
      return false;
    }
    log(`download page: opened ${url}`);
    return true;
  }

  return Object.freeze<FullInstaller>({
    openFullInstallerPage,
    async showWindowsUpdateRecovery() {
      if (system !== 'win32' || !endpoints || asking) return;
      asking = true;
      try {
        const answer = await options.showMessage(recoveryMessage(options.locale()));
        if (answer === DOWNLOAD) await openFullInstallerPage();
      } catch (error) {
        log(`recovery: unable to open recovery action: ${errorSummary(error)}`);
      } finally {
        asking = false;
      }
    },
  });
}

function fullInstallerUrl({ origin }: UpdateEndpoints, system: SystemName): string {
  const file = system === 'darwin' ? 'Orvane-AI-mac-arm64.dmg' : 'Orvane-AI-win-x64.exe';
  return new URL(`/latest/${file}`, origin).href;
}
