import { createMyFilesRpcServer, createWorkflowSourceRpc } from '../../harness/index.ts';
import type { Library } from '../../library/index.ts';
import type { AppServices } from '../app-services.ts';
import { startOptionalServer } from './optional-server.ts';

/** Starts the servers for the harness's access to the user's files and databases. */
export async function startHarnessServers(
  services: AppServices,
  { myFiles: { ai } }: Library,
): Promise<void> {
  const { platform, userData, account, harness, quitSteps, log, logFile } = services;
  const workflowSources = createWorkflowSourceRpc({
    userData,
    cipher: platform.secretStore,
    hideSecret: logFile.hide,
    session: account.session,
    log,
  });
  const myFiles = createMyFilesRpcServer({ execute: ai.execute, log });
  harness.addServices(() => ({ workflowSources: workflowSources.info, myFiles: myFiles.info }));
  quitSteps.parallel.push(workflowSources.stop, myFiles.stop);

  await startOptionalServer(workflowSources.start, '[workflows] source RPC did not start', log);
  await myFiles.start();
}
