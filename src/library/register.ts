import { createMyFilesAi, type MyFilesAi } from './agent/my-files-ai.ts';
import { createAgentScope } from './agent/scope.ts';
import { myFilesChannels, teamSpaceChannels } from './channels.ts';
import type { DirectUploads, MaterialSpace, MyFilesService } from './contracts.ts';
import { type FileSpaceOptions, openFileSpace } from './file-space.ts';
import { createMyFilesClient, createTeamSpaceClient } from './spaces/client.ts';
import { myFilesRecentScope, teamSpaceRecentScope } from './spaces/owner.ts';
import { registerUploadChoice } from './uploads/page-requests.ts';

/** A space as other subsystems see it. */
interface OpenSpace extends MyFilesService {
  readonly materials: MaterialSpace;
}

export interface MyFiles extends OpenSpace {
  /** The agent's hands on them. */
  readonly ai: MyFilesAi;
}

export interface TeamSpace extends OpenSpace, Pick<DirectUploads, 'uploadFile'> {}

/** The person's own cloud files. */
export function registerMyFiles(options: FileSpaceOptions): MyFiles {
  const client = createMyFilesClient(options);
  const { service, materials, ...contents } = openFileSpace(options, {
    name: 'my-files',
    channels: myFilesChannels,
    client,
    isShared: false,
    scopeOf: myFilesRecentScope,
  });
  const ai = createMyFilesAi({
    ...contents,
    service,
    scope: createAgentScope(options.session, () => myFilesRecentScope(client.owner())),
    userData: options.userData,
    refreshCopies: () =>
      options.materials.refreshPersonal().then(
        () => true,
        () => false,
      ),
    log: options.log,
  });
  return Object.freeze({ ...service, materials, ai });
}

/** Those of their whole workspace. */
export function registerTeamSpace(options: FileSpaceOptions): TeamSpace {
  const { service, materials, uploads } = openFileSpace(options, {
    name: 'team-space',
    channels: teamSpaceChannels,
    client: createTeamSpaceClient(options),
    isShared: true,
    scopeOf: teamSpaceRecentScope,
  });
  registerUploadChoice(options.requests, uploads);
  return Object.freeze({ ...service, materials, uploadFile: uploads.uploadFile });
}
