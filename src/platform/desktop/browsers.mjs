// Plain JavaScript, because the set-up step imports it before any package is installed.
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';

const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
];

const USUAL_PLACES = {
  win32: ({ ProgramFiles, 'ProgramFiles(x86)': ProgramFiles32, LOCALAPPDATA }) =>
    [
      'Chromium/Application/chrome',
      'Google/Chrome/Application/chrome',
      'Microsoft/Edge/Application/msedge',
    ].flatMap((program) =>
      [ProgramFiles, ProgramFiles32, LOCALAPPDATA].map(
        (folder) => folder && join(folder, `${program}.exe`),
      ),
    ),
  darwin: ({ HOME }) =>
    ['Chromium', 'Google Chrome', 'Microsoft Edge'].flatMap((name) =>
      ['', HOME].map((folder) => `${folder}/Applications/${name}.app/Contents/MacOS/${name}`),
    ),
  linux: () => COMMANDS.map((name) => `/usr/bin/${name}`),
};

/** Returns the installed browsers that the app can use, with the preferred one first. */
export function installedBrowsers(system = process.platform, environment = process.env) {
  const searchPath = (environment.PATH ?? '').split(delimiter).filter(Boolean);
  const onThePath = COMMANDS.flatMap((name) => searchPath.map((folder) => join(folder, name)));
  const usual = USUAL_PLACES[system]?.(environment) ?? [];
  return [...new Set([...onThePath, ...usual])].filter((path) => path && canStart(path));
}

function canStart(path) {
  try {
    accessSync(path, constants.X_OK);
    return !isSnap(path);
  } catch {
    return false;
  }
}

/**
 * Returns true for a browser from the snap store. It cannot open hidden folders in the home, where
 * the app keeps its data. Ubuntu's "chromium-browser" is a short script that starts one.
 */
function isSnap(path) {
  const program = realpathSync(path);
  if (basename(program) === 'snap') return true;
  const { size } = statSync(program);
  return size < 10_000 && readFileSync(program, 'latin1').includes('/snap/bin/');
}
