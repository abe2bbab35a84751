import { join } from 'node:path';
import {
  createHarnessLibraryIndex,
  type FileSpaceOptions,
  netStoragePut,
  registerLibraryIpcHandlers,
  registerMyFiles,
  registerTeamSpace,
} from '../../library/index.ts';
import type { House } from '../house.ts';
import { ravkHomePath } from '../preferences.ts';

/** The files of the person, of their team and of their agent, for all of them. */
export function startLibrary(house: House): void {
  const { platform, environment, userData, account, harness, window, requests, quitSteps, log } =
    house;
  const harnessAccess = {
    fetch: platform.fetch,
    harnessUrl: () => harness.url,
    authToken: () => harness.snapshot().authToken,
  };
  const indexedPaths = createHarnessLibraryIndex(harnessAccess);
  registerLibraryIpcHandlers({
    requests,
    platform,
    indexedPaths,
    trashablePaths: createHarnessLibraryIndex(harnessAccess, 'trashable'),
    protectedRoots: [join(ravkHomePath(house), 'attachments')],
    log,
  });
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
    indexedPaths,
    onQuit: (end) => void quitSteps.atOnce.push(end),
    log,
  };
  const spaces = [registerMyFiles(options), registerTeamSpace(options)];
  account.accompany({
    parting: 'clearing cloud files',
    async forget() {
      await Promise.all(spaces.map(({ sessionChanged }) => sessionChanged()));
    },
  });
}
