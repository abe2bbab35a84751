import { tmpdir } from 'node:os';
import {
  cloudAttachmentTempDir,
  cloudSpaceNavigate,
  registerAttachments,
  registerCloudSpace,
} from '../../cloud-space/index.ts';
import type { Log } from '../../common/log.ts';
import { createHarnessWorkspaceResolver } from '../../harness/index.ts';
import type { AppServices } from '../app-services.ts';
import { createNotificationPresenter } from '../notifications/presenter.ts';
import { revealAgentPage } from '../notifications/reveal.ts';
import { ravkHomePath } from '../paths.ts';
import { createFilePicker } from '../window/file-picker.ts';

/** Starts the team's channels, and the files in them. */
export function startCloudSpace(services: AppServices): void {
  const { platform, environment, userData, account, harness, window, quitSteps } = services;
  const log: Log = (line) => services.log(`[cloud-space] ${line}`);
  const shared = {
    appOrigin: environment.auth.appOrigin,
    session: account.session,
    platform,
    requests: services.requests,
    log,
  };

  const cloudSpace = registerCloudSpace({
    ...shared,
    push: window.push,
    window: () => window.current,
    locale: services.locale,
    showNotification: createNotificationPresenter(services),
    reveal: () => void revealAgentPage(services, cloudSpaceNavigate, 'a reminder', log),
  });
  const files = registerAttachments({
    ...shared,
    pickFiles: createFilePicker(services),
    tempDir: cloudAttachmentTempDir(tmpdir(), userData, environment.identity.dataDirectory),
    harness: harness.access,
    resolveWorkspace: createHarnessWorkspaceResolver(ravkHomePath(services)),
  });

  if (window.current) cloudSpace.windowCreated(window.current);
  window.onOpened(cloudSpace.windowCreated);
  const stopListening = platform.application.onResume(cloudSpace.resumed);
  quitSteps.synchronous.push(stopListening, cloudSpace.stop);
  quitSteps.parallel.push(files.stop);
}
