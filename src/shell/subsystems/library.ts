import { join } from 'node:path';
import { fittingName } from '../../common/file-names.ts';
import {
  createHarnessLibraryIndex,
  downloadTitle,
  type FileSpaceOptions,
  type MaterialCopies,
  type MyFiles,
  netStoragePut,
  registerLibraryIpcHandlers,
  registerMyFiles,
  registerTeamSpace,
  type TeamSpace,
} from '../../library/index.ts';
import type { House } from '../house.ts';
import { ravkHomePath } from '../paths.ts';

export interface Library {
  readonly myFiles: MyFiles;
  readonly teamSpace: TeamSpace;
  /** Whoever keeps copies of these files starts later, and hears of changes from then on. */
  keepCopies(copies: MaterialCopies): void;
}

/** The files of the person, of their team and of their agent, for all of them. */
export function startLibrary(house: House): Library {
  const { platform, environment, userData, account, harness, window, requests, quitSteps, log } =
    house;
  const { dialogs, application } = platform;
  const indexedPaths = createHarnessLibraryIndex(harness.access);
  registerLibraryIpcHandlers({
    requests,
    platform,
    indexedPaths,
    trashablePaths: createHarnessLibraryIndex(harness.access, 'trashable'),
    protectedRoots: [join(ravkHomePath(house), 'attachments')],
    log,
  });

  let copies: MaterialCopies = { async revoke() {}, async refreshPersonal() {} };
  const options: FileSpaceOptions = {
    appOrigin: environment.auth.appOrigin,
    session: account.session,
    request: platform.request,
    userData,
    requests,
    push: window.push,
    put: netStoragePut(platform.fetch),
    fetch: platform.fetch,
    async pick(kind, title) {
      const owner = window.current;
      return owner ? dialogs.pick({ kind, title: title[house.locale()] }, owner) : [];
    },
    async pickSaveLocation(name) {
      const owner = window.current;
      // Colleagues with another system may have used what the dialog of Windows refuses.
      const refused = platform.realSystem === 'win32' ? /[\\/\p{Cc}<>:"|?*]/gu : /[\\/\p{Cc}]/gu;
      const fileName = fittingName(name.replaceAll(refused, '_'));
      const suggestion = join(application.path('downloads'), fileName);
      const title = downloadTitle[house.locale()];
      return owner && dialogs.pickSavePath({ title, suggestion }, owner);
    },
    indexedPaths,
    materials: {
      revoke: (...removed) => copies.revoke(...removed),
      refreshPersonal: () => copies.refreshPersonal(),
    },
    onQuit: (end) => void quitSteps.atOnce.push(end),
    log,
  };
  const myFiles = registerMyFiles(options);
  const teamSpace = registerTeamSpace(options);
  account.accompany({
    parting: 'clearing cloud files',
    async forget() {
      await Promise.all([myFiles.sessionChanged(), teamSpace.sessionChanged()]);
    },
  });
  return {
    myFiles,
    teamSpace,
    keepCopies(keeper) {
      copies = keeper;
    },
  };
}
