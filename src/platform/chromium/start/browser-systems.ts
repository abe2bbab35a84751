import type { SystemName } from '../../platform.ts';
import { linuxEnvironment } from './browser-environment.ts';
import { removeDesktopIcon, removeWindowsIcons } from './desktop-icon.ts';
import {
  linuxCommandLine,
  listWindowsProcesses,
  macCommandLine,
  windowsCommandLine,
} from './other-browsers.ts';
import { posixExitCode } from './process-loss.ts';

/** What the app must know about an operating system to run a browser on it. */
export interface BrowserSystem {
  /** Returns the environment for a browser with this profile and language. */
  readonly environment: (
    profileDirectory: string,
    language: string | undefined,
  ) => NodeJS.ProcessEnv;
  /** True if the browser and its helpers form a process group, so that they end together. */
  readonly hasProcessGroups: boolean;
  /** True if the system shows an icon of the browser itself, with a menu that can quit it. */
  readonly canQuitBrowser: boolean;
  /** Removes the icons that the browser has made for the outer page. */
  readonly removeIcons: () => Promise<void>;
  /** Returns the command line of a process. */
  readonly commandLineOf: (id: number) => Promise<string>;
  /**
   * Returns a line for each process of a program, with its ID and command line. Only for systems
   * where no lock names the browser that uses a profile.
   */
  readonly listProcesses?: (program: string) => Promise<string>;
  /** Returns the exit code from the status that the browser reports for an ended helper. */
  readonly exitCodeOf: (status: number) => number;
  /** Exit codes of a process that another program has ended. */
  readonly killCodes: readonly number[];
}

/** SIGINT, SIGKILL and SIGTERM. */
const KILL_SIGNALS = [2, 9, 15];

/** Differences between operating systems in how the browser starts and ends. */
export const browserSystems: Readonly<Record<SystemName, BrowserSystem>> = {
  linux: {
    environment: linuxEnvironment,
    hasProcessGroups: true,
    canQuitBrowser: false,
    removeIcons: removeDesktopIcon,
    commandLineOf: linuxCommandLine,
    exitCodeOf: posixExitCode,
    killCodes: KILL_SIGNALS,
  },
  darwin: {
    environment: () => process.env,
    hasProcessGroups: true,
    canQuitBrowser: true,
    // The browser needs its icon to show the window.
    removeIcons: async () => {},
    commandLineOf: macCommandLine,
    exitCodeOf: posixExitCode,
    killCodes: KILL_SIGNALS,
  },
  win32: {
    environment: () => process.env,
    hasProcessGroups: false,
    canQuitBrowser: false,
    removeIcons: removeWindowsIcons,
    commandLineOf: windowsCommandLine,
    listProcesses: listWindowsProcesses,
    exitCodeOf: (status) => status,
    killCodes: [1],
  },
};
