import { createMyFilesRpcServer, createWorkflowSourceRpc } from '../harness/index.ts';
import type { Basics } from './basics.ts';
import type { AppContext } from './context.ts';
import { startOptionalServer } from './optional-server.ts';

/** The servers through which the harness asks for the person's files and databases. */
export async function startHarnessBridges(app: AppContext, basics: Basics): Promise<void> {
  const { userData, session, log } = basics;
  const cipher = app.platform.secretStore;
  const workflowSources = createWorkflowSourceRpc({ userData, cipher, session, log });
  const myFiles = createMyFilesRpcServer({ execute: async () => ({ kind: 'unavailable' }), log });
  app.harness.provide(() => ({ workflowSources: workflowSources.info, myFiles: myFiles.info }));
  app.quitSteps.together.push(workflowSources.stop, myFiles.stop);

  await startOptionalServer(workflowSources.start, '[workflows] source RPC did not start', log);
  await myFiles.start();
}
