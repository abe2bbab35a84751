import { join } from 'node:path';
import type { SessionListener } from '../account/index.ts';
import { replaceDirectionCharacters, truncateFileName } from '../common/file-names.ts';
import type { Bilingual } from '../common/language.ts';
import type { HarnessAccess } from '../harness/index.ts';
import type { Platform } from '../platform/index.ts';
import { createMyFilesAi, type MyFilesAi } from './agent/my-files-ai.ts';
import { createAgentScope } from './agent/scope.ts';
import type { DirectUploads, MaterialCopies, MaterialSpace, MyFilesService } from './contracts.ts';
import { type FileSpaceOptions, openFileSpace } from './file-space.ts';
import { createHarnessLibraryIndex } from './local/harness-index.ts';
import { registerLibraryIpcHandlers } from './local/page-requests.ts';
import { myFilesChannels, teamSpaceChannels } from './page-api.ts';
import { createMyFilesClient, createTeamSpaceClient } from './spaces/client.ts';
import { myFilesRecentScope, teamSpaceRecentScope } from './spaces/owner.ts';
import { downloadTitle } from './texts.ts';
import { registerUploadChoice } from './uploads/page-requests.ts';
import { netStoragePut } from './uploads/storage-put.ts';

export interface LibraryOptions
  extends Pick<
    FileSpaceOptions,
    'appOrigin' | 'session' | 'userData' | 'requests' | 'push' | 'pickFiles' | 'onQuit' | 'log'
  > {
  readonly platform: Platform;
  readonly harness: HarnessAccess;
  /** The harness's own folder. The attachments in it must not be deleted. */
  readonly harnessHome: string;
  /** Asks the user where to save a file. Returns undefined if the user cancels. */
  readonly pickSavePath: (options: {
    readonly title: Bilingual;
    readonly suggestion: string;
  }) => Promise<string | undefined>;
}

export interface Library {
  readonly myFiles: MyFiles;
  readonly teamSpace: TeamSpace;
  readonly sessionListener: SessionListener;
  /** Sets the owner of the local copies of these files. It is told when the files change. */
  registerCopies(copies: MaterialCopies): void;
}

/** Registers the files of the agent, the user and the team workspace. */
export function registerLibrary(options: LibraryOptions): Library {
  const { platform, harness, harnessHome, pickSavePath } = options;
  const { request, realSystem, application } = platform;
  const indexedPaths = createHarnessLibraryIndex(harness);
  registerLibraryIpcHandlers({
    ...options,
    indexedPaths,
    trashablePaths: createHarnessLibraryIndex(harness, 'trashable'),
    protectedRoots: [join(harnessHome, 'attachments')],
  });

  let copies: MaterialCopies = { async revoke() {}, async refreshPersonal() {} };
  const spaceOptions: FileSpaceOptions = {
    ...options,
    request,
    put: netStoragePut(request),
    pickSaveLocation(name) {
      // Members with another system may use characters that the save dialog of Windows refuses.
      const refused = realSystem === 'win32' ? /[\\/\p{Cc}<>:"|?*]/gu : /[\\/\p{Cc}]/gu;
      const plainName = replaceDirectionCharacters(name).replaceAll(refused, '_');
      const fileName = truncateFileName(plainName);
      const suggestion = join(application.path('downloads'), fileName);
      return pickSavePath({ title: downloadTitle, suggestion });
    },
    markOrigin: platform.markOrigin,
    indexedPaths,
    materials: {
      revoke: (...removed) => copies.revoke(...removed),
      refreshPersonal: () => copies.refreshPersonal(),
    },
  };
  const myFiles = registerMyFiles(spaceOptions);
  const teamSpace = registerTeamSpace(spaceOptions);
  return Object.freeze<Library>({
    myFiles,
    teamSpace,
    sessionListener: {
      signOutStep: 'clearing cloud files',
      async onSignedOut() {
        await Promise.all([myFiles.sessionChanged(), teamSpace.sessionChanged()]);
      },
    },
    registerCopies(owner) {
      copies = owner;
    },
  });
}

/** The part of a file space that other subsystems use. */
interface OpenSpace extends MyFilesService {
  readonly materials: MaterialSpace;
}

interface MyFiles extends OpenSpace {
  /** Operations that the agent calls. */
  readonly ai: MyFilesAi;
}

interface TeamSpace extends OpenSpace, Pick<DirectUploads, 'uploadFile'> {}

/** Registers the user's own cloud files. */
function registerMyFiles(options: FileSpaceOptions): MyFiles {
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
    scope: createAgentScope(client.owner),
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

/** Registers the files of the team workspace. */
function registerTeamSpace(options: FileSpaceOptions): TeamSpace {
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
