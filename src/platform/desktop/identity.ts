import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { readJsonObject } from '../../common/atomic-files.ts';
import type { Application, GraphicsLevel, SystemName } from '../platform.ts';
import { linuxUserFolder } from './user-folders.ts';

/** Name and icon of the app, and the locations of its code and data. */
export interface Identity
  extends Pick<
    Application,
    | 'packaged'
    | 'version'
    | 'directory'
    | 'resourcesDirectory'
    | 'setName'
    | 'setIcon'
    | 'setUserDataDirectory'
    | 'setLanguage'
    | 'setPageOrigin'
    | 'setGraphicsLevel'
    | 'path'
  > {
  readonly name: string;
  readonly icon: string;
  readonly language: string | undefined;
  readonly pageOrigin: string | undefined;
  readonly graphicsLevel: GraphicsLevel;
}

/** Returns the resources folder if the code in this folder belongs to an installed build. */
export function installedResources(directory: string): string | undefined {
  const parent = dirname(directory);
  return basename(directory) === 'app' && /^resources$/i.test(basename(parent))
    ? parent
    : undefined;
}

export function createIdentity(options: {
  readonly system: SystemName;
  readonly environment: NodeJS.ProcessEnv;
  /** Folder of the running code. */
  readonly directory: string;
  /** Resources folder of an installed build. */
  readonly installed: string | undefined;
  /** Replaces the user's application-data folder. */
  readonly appData: string | undefined;
}): Identity {
  const { system, environment, installed } = options;
  const directory = installed === undefined ? options.directory : join(installed, 'app');
  let name = '';
  let icon = '';
  let language: string | undefined;
  let pageOrigin: string | undefined;
  let graphicsLevel: GraphicsLevel = 'default';
  let userData: string | undefined;

  const folders: Readonly<Record<Parameters<Application['path']>[0], () => string>> = {
    appData: () => options.appData ?? systemAppData(system, environment),
    userData() {
      // A default could open the data of another environment.
      if (userData === undefined) throw new Error('The user-data directory is not set yet.');
      return userData;
    },
    logs: () =>
      system === 'darwin' && options.appData === undefined
        ? join(homedir(), 'Library', 'Logs', name)
        : join(folders.userData(), 'logs'),
    downloads: () =>
      (system === 'linux' && linuxUserFolder('DOWNLOAD', environment)) ||
      join(homedir(), 'Downloads'),
  };

  return Object.freeze({
    packaged: installed !== undefined,
    get version() {
      return readVersion(directory);
    },
    directory,
    resourcesDirectory: installed ?? join(directory, 'build'),
    get name() {
      return name;
    },
    get icon() {
      return icon;
    },
    setName(value: string) {
      name = value;
    },
    setIcon(path: string) {
      icon = path;
    },
    setUserDataDirectory(path: string) {
      userData = path;
    },
    get language() {
      return language;
    },
    setLanguage(value: string) {
      language = value;
    },
    get pageOrigin() {
      return pageOrigin;
    },
    setPageOrigin(value: string) {
      pageOrigin = value;
    },
    get graphicsLevel() {
      return graphicsLevel;
    },
    setGraphicsLevel(value: GraphicsLevel) {
      graphicsLevel = value;
    },
    path: (name: keyof typeof folders) => folders[name](),
  });
}

function systemAppData(system: SystemName, environment: NodeJS.ProcessEnv): string {
  if (system === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (system === 'win32') return environment.APPDATA || join(homedir(), 'AppData', 'Roaming');
  return environment.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** Returns the system's folder for data that can be created again. */
export function systemCaches(system: SystemName, environment: NodeJS.ProcessEnv): string {
  if (system === 'darwin') return join(homedir(), 'Library', 'Caches');
  if (system === 'win32') return environment.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
  return environment.XDG_CACHE_HOME || join(homedir(), '.cache');
}

/** Returns the version, or "0.0.0" if the description is damaged, so that the app still starts. */
function readVersion(directory: string): string {
  return String(readJsonObject(join(directory, 'package.json'))?.version ?? '0.0.0');
}
