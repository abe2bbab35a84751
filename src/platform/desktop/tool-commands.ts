import type { SystemName } from '../platform.ts';

/** Each system's own small programs, for what the app cannot do itself. */
export interface Command {
  readonly program: string;
  readonly arguments: readonly string[];
  readonly environment?: Readonly<Record<string, string>>;
  /** How the program ends when its dialog is closed without an answer. */
  readonly closedCode?: number;
}

export interface Operations {
  'open-external': readonly [address: string];
  'open-path': readonly [path: string];
  /** Writes the chosen folder, or nothing. */
  'pick-folder': readonly [title: string];
  'show-error': readonly [title: string, text: string];
}

type Commands = {
  readonly [Operation in keyof Operations]: (...values: Operations[Operation]) => Command;
};

/** Values are arguments or variables of the programs, never a part of their scripts. */
export const systemCommands: Readonly<Record<SystemName, Commands>> = {
  linux: {
    'open-external': (address) => run('xdg-open', address),
    'open-path': (path) => run('xdg-open', path),
    'pick-folder': (title) => zenity('--file-selection', '--directory', `--title=${title}`),
    'show-error': (title, text) =>
      zenity('--error', '--no-markup', `--title=${title}`, `--text=${text}`),
  },
  darwin: {
    'open-external': (address) => run('open', address),
    'open-path': (path) => run('open', path),
    'pick-folder': (title) =>
      appleScript(
        [
          'try',
          'return POSIX path of (choose folder with prompt (item 2 of values))',
          'on error number -128',
          'return ""',
          'end try',
        ],
        title,
      ),
    'show-error': (title, text) =>
      appleScript(
        ['display alert (item 2 of values) message (item 3 of values) as critical'],
        title,
        text,
      ),
  },
  win32: {
    'open-external': (address) => powerShell(OPEN, address),
    'open-path': (path) => powerShell(OPEN, path),
    'pick-folder': (title) =>
      powerShell(
        `Add-Type -AssemblyName System.Windows.Forms
        [Console]::OutputEncoding = [Text.Encoding]::UTF8
        $dialog = New-Object Windows.Forms.FolderBrowserDialog
        $dialog.Description = $env:VALUE_1
        if ($dialog.ShowDialog() -eq 'OK') { [Console]::Out.Write($dialog.SelectedPath) }`,
        title,
      ),
    'show-error': (title, text) =>
      powerShell(
        `Add-Type -AssemblyName System.Windows.Forms
        [void][Windows.Forms.MessageBox]::Show($env:VALUE_2, $env:VALUE_1, 'OK', 'Error')`,
        title,
        text,
      ),
  },
};

const OPEN =
  '[void][Diagnostics.Process]::Start((New-Object Diagnostics.ProcessStartInfo $env:VALUE_1))';

function run(program: string, ...values: readonly string[]): Command {
  return { program, arguments: values };
}

function zenity(...values: readonly string[]): Command {
  return { ...run('zenity', ...values), closedCode: 1 };
}

/** The first argument is a fixed word, so that no value can be taken for an option. */
function appleScript(lines: readonly string[], ...values: readonly string[]): Command {
  const script = ['on run values', ...lines, 'end run'];
  return run('osascript', ...script.flatMap((line) => ['-e', line]), 'values', ...values);
}

function powerShell(script: string, ...values: readonly string[]): Command {
  return {
    program: 'powershell.exe',
    arguments: [
      '-NoProfile',
      '-NonInteractive',
      '-Command',
      `$ErrorActionPreference = 'Stop'\n${script}`,
    ],
    environment: Object.fromEntries(values.map((value, index) => [`VALUE_${index + 1}`, value])),
  };
}
