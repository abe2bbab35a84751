import { type Library, registerLibrary } from '../../library/index.ts';
import type { AppServices } from '../app-services.ts';
import { ravkHomePath } from '../paths.ts';
import { createFilePicker } from '../window/file-picker.ts';

/** Starts the library: the files of the agent, the user and the team workspace. */
export function startLibrary(services: AppServices): Library {
  const { platform, environment, account, harness, window, quitSteps } = services;
  const library = registerLibrary({
    appOrigin: environment.auth.appOrigin,
    session: account.session,
    platform,
    userData: services.userData,
    harness: harness.access,
    harnessHome: ravkHomePath(services),
    requests: services.requests,
    push: window.push,
    pickFiles: createFilePicker(services),
    async pickSavePath({ title, suggestion }) {
      const owner = window.current;
      const options = { title: title[services.locale()], suggestion };
      return owner && platform.dialogs.pickSavePath(options, owner);
    },
    onQuit: (end) => void quitSteps.synchronous.push(end),
    log: services.log,
  });
  account.addSessionListener(library.sessionListener);
  return library;
}
