import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { SystemName } from '../platform.ts';
import { PRINT_UTF8, powerShell } from './power-shell.ts';

/** Command of one of the system's own programs, for what the app cannot do itself. */
export interface ToolCommand {
  readonly program: string;
  readonly arguments: readonly string[];
  readonly environment?: Readonly<Record<string, string>>;
  /** Exit code if the user has closed the dialog. */
  readonly cancelCode?: number;
  /** Runs if this command fails or its program is missing. */
  readonly fallback?: ToolCommand;
}

/** The separator is printed between the chosen paths. */
type Pick = readonly [title: string, separator: string, filter: string, ending: string];

/** Operations and their values. A dialog prints what the user has chosen, or nothing. */
export interface ToolOperations {
  'open-external': readonly [address: string];
  /** Opens the address, or an empty window without one, in a browser that the app runs itself. */
  'open-user-browser': readonly [program: string, address: string];
  'open-path': readonly [path: string];
  'reveal-path': readonly [path: string];
  'trash-path': readonly [path: string];
  'pick-file': Pick;
  'pick-files': Pick;
  'pick-folder': Pick;
  'pick-folders': Pick;
  /** The filter's name and ending are optional. */
  'pick-save-path': readonly [title: string, folder: string, name: string, ...filter: string[]];
  'show-error': readonly [title: string, text: string];
}

type Commands = {
  readonly [Operation in keyof ToolOperations]: (
    ...values: ToolOperations[Operation]
  ) => ToolCommand;
};

/** Values are passed as arguments or environment variables, never inside a script. */
export const systemCommands: Readonly<Record<SystemName, Commands>> = {
  linux: {
    'open-external': (address) => run('xdg-open', address),
    'open-user-browser': (_program, address) => run('xdg-open', address),
    'open-path': (path) => run('xdg-open', path),
    'reveal-path': (path) => ({
      ...run(
        'dbus-send',
        '--session',
        '--print-reply',
        '--dest=org.freedesktop.FileManager1',
        '/org/freedesktop/FileManager1',
        'org.freedesktop.FileManager1.ShowItems',
        // The program treats a comma as the end of an array item.
        `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
        'string:',
      ),
      fallback: run('xdg-open', dirname(path)),
    }),
    'trash-path': (path) => run('gio', 'trash', path),
    'pick-file': zenityPick(),
    'pick-files': zenityPick('--multiple'),
    'pick-folder': zenityPick('--directory'),
    'pick-folders': zenityPick('--directory', '--multiple'),
    'pick-save-path': (title, folder, name, filter, ending) =>
      zenity(
        '--file-selection',
        '--save',
        '--confirm-overwrite',
        `--title=${title}`,
        `--filename=${join(folder, name)}`,
        ...zenityFilter(filter, ending),
      ),
    'show-error': (title, text) => ({
      ...zenity('--error', '--no-markup', `--title=${title}`, `--text=${text}`),
      fallback: run('kdialog', `--title=${title}`, `--error=${escapeMarkup(text)}`),
    }),
  },
  darwin: {
    'open-external': (address) => run('open', address),
    // A new process uses the user's own profile, or hands over to the browser that does. Without
    // "-n", the system activates the app's browser.
    'open-user-browser': (program, address) =>
      run('open', '-n', '-a', bundleOf(program), ...(address ? ['--args', address] : [])),
    'open-path': (path) => run('open', path),
    'reveal-path': (path) => run('open', '-R', path),
    'trash-path': (path) =>
      appleScript(
        [
          'set target to POSIX file (item 2 of values) as alias',
          'tell application "Finder" to delete target',
        ],
        path,
      ),
    'pick-file': applePick('file'),
    'pick-files': applePick('file', 'with multiple selections allowed'),
    'pick-folder': applePick('folder'),
    'pick-folders': applePick('folder', 'with multiple selections allowed'),
    'pick-save-path': (title, folder, name) =>
      appleDialog(
        [
          'set place to POSIX file (item 3 of values)',
          'return POSIX path of (choose file name with prompt (item 2 of values) default location place default name (item 4 of values))',
        ],
        title,
        folder,
        name,
      ),
    'show-error': (title, text) =>
      appleScript(
        ['display alert (item 2 of values) message (item 3 of values) as critical'],
        title,
        text,
      ),
  },
  win32: {
    'open-external': (address) => windowsScript(OPEN, address),
    'open-user-browser': (_program, address) => windowsScript(OPEN, address),
    'open-path': (path) => windowsScript(OPEN, path),
    // Windows paths cannot contain quotation marks.
    'reveal-path': (path) =>
      windowsScript(`Start-Process explorer.exe ('/select,"' + $env:VALUE_1 + '"')`, path),
    // With the system's dialogs, because without a recycle bin the file would be deleted for good.
    'trash-path': (path) =>
      windowsScript(
        `Add-Type -AssemblyName Microsoft.VisualBasic
        $kind = if (Test-Path -LiteralPath $env:VALUE_1 -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
        [Microsoft.VisualBasic.FileIO.FileSystem]::$kind($env:VALUE_1, 'AllDialogs', 'SendToRecycleBin')`,
        path,
      ),
    'pick-file': windowsPick(false),
    'pick-files': windowsPick(true),
    'pick-folder': windowsFolder,
    // This dialog only allows one folder.
    'pick-folders': windowsFolder,
    'pick-save-path': (...values) =>
      windowsDialog(
        `$dialog = New-Object Windows.Forms.SaveFileDialog
        $dialog.Title = $env:VALUE_1
        $dialog.InitialDirectory = $env:VALUE_2
        $dialog.FileName = $env:VALUE_3
        $dialog.DefaultExt = [IO.Path]::GetExtension($env:VALUE_3)
        if ($env:VALUE_5) { $dialog.Filter = $env:VALUE_4 + '|*.' + $env:VALUE_5 }`,
        'FileName',
        ...values,
      ),
    'show-error': (title, text) =>
      windowsScript(
        `Add-Type -AssemblyName System.Windows.Forms
        [void][Windows.Forms.MessageBox]::Show(${OWNER_WINDOW}, $env:VALUE_2, $env:VALUE_1, 'OK', 'Error')`,
        title,
        text,
      ),
  },
};

function run(program: string, ...values: readonly string[]): ToolCommand {
  return { program, arguments: values };
}

/** Returns the folder of a macOS application from the path of its program. */
function bundleOf(program: string): string {
  return program.replace(/\/Contents\/MacOS\/[^/]*$/, '');
}

function zenity(...values: readonly string[]): ToolCommand {
  return { ...run('zenity', ...values), cancelCode: 1 };
}

function zenityPick(...switches: readonly string[]): Commands['pick-file'] {
  return (title, separator, filter, ending) =>
    zenity(
      '--file-selection',
      ...switches,
      `--title=${title}`,
      `--separator=${separator}`,
      ...zenityFilter(filter, ending),
    );
}

function zenityFilter(name = '', ending = ''): readonly string[] {
  return ending ? [`--file-filter=${name} | *.${ending}`] : [];
}

/** Escapes a text for a program that interprets HTML tags. */
function escapeMarkup(text: string): string {
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  return `<p style="white-space: pre-wrap">${escaped}</p>`;
}

/**
 * Builds a command from script lines. The first argument is a fixed word, so that no value can be
 * read as an option.
 */
function appleScript(lines: readonly string[], ...values: readonly string[]): ToolCommand {
  const script = ['on run values', ...lines, 'end run'];
  return run('osascript', ...script.flatMap((line) => ['-e', line]), 'values', ...values);
}

/** Builds a command for a dialog that prints nothing when the user cancels it. */
function appleDialog(lines: readonly string[], ...values: readonly string[]): ToolCommand {
  return appleScript(['try', ...lines, 'on error number -128', 'return ""', 'end try'], ...values);
}

function applePick(kind: 'file' | 'folder', multiple = ''): Commands['pick-file'] {
  return (title, separator, filter, ending) =>
    appleDialog(
      [
        `set chosen to (choose ${kind} with prompt (item 2 of values) ${
          ending && 'of type {item 5 of values}'
        } ${multiple}) as list`,
        'set paths to {}',
        'repeat with entry in chosen',
        'set end of paths to POSIX path of entry',
        'end repeat',
        "set AppleScript's text item delimiters to item 3 of values",
        'return paths as text',
      ],
      title,
      separator,
      filter,
      ending,
    );
}

/** Owner window for dialogs. Without it, they would open behind the app's window. */
const OWNER_WINDOW = '(New-Object Windows.Forms.Form -Property @{ TopMost = $true })';

const OPEN =
  '[void][Diagnostics.Process]::Start((New-Object Diagnostics.ProcessStartInfo $env:VALUE_1))';

/** Builds a command from a script that reads its values from `$env:VALUE_1` and so on. */
export function windowsScript(script: string, ...values: readonly string[]): ToolCommand {
  const variables = values.map((value, index) => [`VALUE_${index + 1}`, value]);
  return powerShell(script, Object.fromEntries(variables));
}

/** Shows the `$dialog` that the script creates, and prints one of its properties. */
function windowsDialog(
  script: string,
  property: string,
  ...values: readonly string[]
): ToolCommand {
  return windowsScript(
    `Add-Type -AssemblyName System.Windows.Forms
    ${PRINT_UTF8}
    ${script}
    if ($dialog.ShowDialog(${OWNER_WINDOW}) -eq 'OK') { [Console]::Out.Write($dialog.${property}) }`,
    ...values,
  );
}

function windowsPick(multiple: boolean): Commands['pick-file'] {
  return (...values) =>
    windowsDialog(
      `$dialog = New-Object Windows.Forms.OpenFileDialog
      $dialog.Title = $env:VALUE_1
      $dialog.Multiselect = $${multiple}
      if ($env:VALUE_4) { $dialog.Filter = $env:VALUE_3 + '|*.' + $env:VALUE_4 }`,
      'FileNames -join $env:VALUE_2',
      ...values,
    );
}

function windowsFolder(title: string): ToolCommand {
  return windowsDialog(
    `$dialog = New-Object Windows.Forms.FolderBrowserDialog
    $dialog.Description = $env:VALUE_1`,
    'SelectedPath',
    title,
  );
}
