import type { UpdateEndpoints } from '../common/environment.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { Platform, SystemName } from '../platform/index.ts';
import { errorSummary } from './log.ts';
import { recoveryMessage } from './texts.ts';

/** The way out when an update gets no further: the whole app, to be installed by hand. */
export interface FullInstaller {
  /** Opens it in the system browser; true when that worked. */
  openFullInstallerPage(): Promise<boolean>;
  /** Tells the person that the update is stuck, and offers it. One such box at a time. */
  showWindowsUpdateRecovery(): Promise<void>;
}

const DOWNLOAD = 1;

export function createFullInstaller(options: {
  /** Absent when the build takes no updates. */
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
