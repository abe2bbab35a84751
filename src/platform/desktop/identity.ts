import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { readJsonObject } from '../../common/atomic-files.ts';
import type { Application, GraphicsLevel, SystemName } from '../platform.ts';

/** What the app is called, where it lies, and where its data belongs. */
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
    | 'setGraphicsLevel'
    | 'path'
  > {
  readonly name: string;
  readonly icon: string;
  readonly language: string | undefined;
  readonly graphicsLevel: GraphicsLevel;
}

/** The resources folder of the installed build whose code lies in the directory, if it is one. */
export function installedResources(directory: string): string | undefined {
  const parent = dirname(directory);
  return basename(directory) === 'app' && /^resources$/i.test(basename(parent))
    ? parent
    : undefined;
}

export function createIdentity(options: {
  readonly system: SystemName;
  readonly environment: NodeJS.ProcessEnv;
  /** Where the running code lies. */
  readonly directory: string;
  /** The resources folder of an installed build. */
  readonly installed: string | undefined;
  /** Takes the place of the person's application-data folder. */
  readonly appData: string | undefined;
}): Identity {
  const { system, environment, installed } = options;
  const directory = installed === undefined ? options.directory : join(installed, 'app');
  let name = '';
  let icon = '';
  let language: string | undefined;
  let graphicsLevel: GraphicsLevel = 'default';
  let userData: string | undefined;

  const places: Readonly<Record<Parameters<Application['path']>[0], () => string>> = {
    appData: () => options.appData ?? systemAppData(system, environment),
    userData() {
      // A guess could open the data of another environment.
      if (userData === undefined) throw new Error('The user-data directory is not set yet.');
      return userData;
    },
    logs: () =>
      system === 'darwin' && options.appData === undefined
        ? join(homedir(), 'Library', 'Logs', name)
        : join(places.userData(), 'logs'),
    downloads: () =>
      (system === 'linux' && chosenDownloads(systemAppData(system, environment))) ||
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
    get graphicsLevel() {
      return graphicsLevel;
    },
    setGraphicsLevel(value: GraphicsLevel) {
      graphicsLevel = value;
    },
    path: (place: keyof typeof places) => places[place](),
  });
}

function systemAppData(system: SystemName, environment: NodeJS.ProcessEnv): string {
  if (system === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (system === 'win32') return environment.APPDATA || join(homedir(), 'AppData', 'Roaming');
  return environment.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** Where the system keeps what can be fetched again. */
export function systemCaches(system: SystemName, environment: NodeJS.ProcessEnv): string {
  if (system === 'darwin') return join(homedir(), 'Library', 'Caches');
  if (system === 'win32') return environment.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
  return environment.XDG_CACHE_HOME || join(homedir(), '.cache');
}

/** People rename that folder, and their desktop names it in their language. */
function chosenDownloads(configuration: string): string | undefined {
  const path = join(configuration, 'user-dirs.dirs');
  const folders = existsSync(path) ? readFileSync(path, 'utf8') : '';
  return /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(folders)?.[1]?.replace('$HOME', homedir());
}

/** An app whose description is damaged still starts. */
function readVersion(directory: string): string {
  return String(readJsonObject(join(directory, 'package.json'))?.version ?? '0.0.0');
}
