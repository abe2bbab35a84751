import { join } from 'node:path';
import { truncateFileName } from '../../common/file-names.ts';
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
import type { AppServices } from '../app-services.ts';
import { ravkHomePath } from '../paths.ts';

export interface Library {
  readonly myFiles: MyFiles;
  readonly teamSpace: TeamSpace;
  /** Whoever keeps copies of these files starts later, and hears of changes from then on. */
  registerCopies(copies: MaterialCopies): void;
}

/** The files of the person, of their team and of their agent, for all of them. */
export function startLibrary(services: AppServices): Library {
  const { platform, environment, userData, account, harness, window, requests, quitSteps, log } =
    services;
  const { dialogs, application } = platform;
  const indexedPaths = createHarnessLibraryIndex(harness.access);
  registerLibraryIpcHandlers({
    requests,
    platform,
    indexedPaths,
    trashablePaths: createHarnessLibraryIndex(harness.access, 'trashable'),
    protectedRoots: [join(ravkHomePath(services), 'attachments')],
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
      return owner ? dialogs.pick({ kind, title: title[services.locale()] }, owner) : [];
    },
    async pickSaveLocation(name) {
      const owner = window.current;
      // Colleagues with another system may have used what the dialog of Windows refuses.
      const refused = platform.realSystem === 'win32' ? /[\\/\p{Cc}<>:"|?*]/gu : /[\\/\p{Cc}]/gu;
      const fileName = truncateFileName(name.replaceAll(refused, '_'));
      const suggestion = join(application.path('downloads'), fileName);
      const title = downloadTitle[services.locale()];
      return owner && dialogs.pickSavePath({ title, suggestion }, owner);
    },
    indexedPaths,
    materials: {
      revoke: (...removed) => copies.revoke(...removed),
      refreshPersonal: () => copies.refreshPersonal(),
    },
    onQuit: (end) => void quitSteps.synchronous.push(end),
    log,
  };
  const myFiles = registerMyFiles(options);
  const teamSpace = registerTeamSpace(options);
  account.addSessionListener({
    signOutStep: 'clearing cloud files',
    async onSignedOut() {
      await Promise.all([myFiles.sessionChanged(), teamSpace.sessionChanged()]);
    },
  });
  return {
    myFiles,
    teamSpace,
    registerCopies(keeper) {
      copies = keeper;
    },
  };
}
