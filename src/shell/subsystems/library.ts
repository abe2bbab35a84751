import {
  createHarnessLibraryIndex,
  type FileSpaceOptions,
  netStoragePut,
  registerMyFiles,
  registerTeamSpace,
} from '../../library/index.ts';
import type { House } from '../house.ts';

/** The cloud files of the person and of their team, for them and for their agent. */
export function startLibrary(house: House): void {
  const { platform, environment, userData, account, harness, window, requests, quitSteps, log } =
    house;
  const options: FileSpaceOptions = {
    appOrigin: environment.auth.appOrigin,
    session: account.session,
    request: platform.request,
    userData,
    requests,
    push: window.push,
    put: netStoragePut(platform.fetch),
    async pick(kind, title) {
      const owner = window.current;
      return owner ? platform.dialogs.pick({ kind, title: title[house.locale()] }, owner) : [];
    },
    indexedPaths: createHarnessLibraryIndex({
      fetch: platform.fetch,
      harnessUrl: () => harness.url,
      authToken: () => harness.snapshot().authToken,
    }),
    onQuit: (end) => void quitSteps.atOnce.push(end),
    log,
  };
  registerMyFiles(options);
  registerTeamSpace(options);
}
