import { tmpdir } from 'node:os';
import {
  cloudAttachmentTempDir,
  cloudSpaceNavigate,
  registerAttachments,
  registerCloudSpace,
} from '../../cloud-space/index.ts';
import type { Log } from '../../common/log.ts';
import { createHarnessWorkspaceResolver } from '../../harness/index.ts';
import type { House } from '../house.ts';
import { createNotificationPresenter } from '../notifications/presenter.ts';
import { revealAgentPage } from '../notifications/reveal.ts';
import { ravkHomePath } from '../paths.ts';

/** The channels in which the person works with their team, and the files in them. */
export function startCloudSpace(house: House): void {
  const { platform, environment, userData, account, harness, window, quitSteps } = house;
  const { productName, dataDirectory } = environment.identity;
  const log: Log = (line) => house.log(`[cloud-space] ${line}`);
  const ground = {
    appOrigin: environment.auth.appOrigin,
    session: account.session,
    platform,
    requests: house.requests,
    window: () => window.current,
    locale: house.locale,
    log,
  };

  const cloudSpace = registerCloudSpace({
    ...ground,
    push: window.push,
    showNotification: createNotificationPresenter(house),
    reveal: () => void revealAgentPage(house, cloudSpaceNavigate, 'a reminder', log),
  });
  const files = registerAttachments({
    ...ground,
    productName,
    tempDir: cloudAttachmentTempDir(tmpdir(), userData, dataDirectory),
    harness: harness.access,
    resolveWorkspace: createHarnessWorkspaceResolver(ravkHomePath(house)),
  });

  if (window.current) cloudSpace.windowCreated(window.current);
  window.onOpened(cloudSpace.windowCreated);
  const stopListening = platform.application.onResume(cloudSpace.resumed);
  quitSteps.atOnce.push(stopListening, cloudSpace.stop);
  quitSteps.together.push(files.stop);
}
