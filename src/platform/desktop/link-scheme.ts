import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { writeTextAtomic } from '../../common/atomic-files.ts';
import { describeError } from '../../common/errors.ts';
import type { SystemName, SystemTool } from '../platform.ts';
import { appBundlePath } from '../updater/macos.ts';
import type { Identity } from './identity.ts';
import { REGISTRY_TOOL, type SystemTools } from './system-tools.ts';

interface LinkScheme {
  readonly scheme: string;
  /** Lets a Linux desktop associate the app's windows with its entry. */
  readonly windowClass: string;
  readonly identity: Pick<Identity, 'name' | 'icon' | 'directory' | 'path'>;
}

/** Makes links with the scheme start the app. Returns why it failed, or "". */
export async function registerLinkScheme({
  system,
  tools,
  ...link
}: LinkScheme & {
  readonly system: SystemName;
  readonly tools: Pick<SystemTools, 'run'>;
}): Promise<string> {
  try {
    for (const step of await STEPS[system](link)) await tools.run(step);
    return '';
  } catch (error) {
    return describeError(error);
  }
}

/**
 * Prepares the registration and returns the tools to run. The program is Node, so the app's folder
 * precedes the link in the command.
 */
const STEPS: Readonly<Record<SystemName, (link: LinkScheme) => Promise<readonly SystemTool[]>>> = {
  async linux({ scheme, identity, windowClass }) {
    const entry = desktopEntryOf(scheme);
    const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
    const folder = join(data, 'applications');
    mkdirSync(folder, { recursive: true });
    writeTextAtomic(join(folder, entry), describeApp({ scheme, identity, windowClass }));
    return [{ program: 'xdg-mime', arguments: ['default', entry, `x-scheme-handler/${scheme}`] }];
  },
  /** The bundle's own description contains the schemes. This makes the system read it. */
  async darwin({ identity }) {
    const bundle = appBundlePath(identity.directory);
    if (!bundle) throw new Error('Only an application bundle can have links of its own.');
    return [{ program: LAUNCH_SERVICES, arguments: ['-f', bundle] }];
  },
  async win32({ scheme, identity }) {
    const key = `HKCU\\Software\\Classes\\${scheme}`;
    const command = `"${process.execPath}" "${identity.directory}" "--" "%1"`;
    return [
      addToRegistry(key, ['/ve'], `URL:${scheme}`),
      addToRegistry(key, ['/v', 'URL Protocol'], ''),
      addToRegistry(`${key}\\shell\\open\\command`, ['/ve'], command),
    ];
  },
};

const LAUNCH_SERVICES =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

function addToRegistry(key: string, value: readonly string[], data: string): SystemTool {
  return { program: REGISTRY_TOOL, arguments: ['add', key, ...value, '/d', data, '/f'] };
}

/** Returns the name of the file that describes the app to a Linux desktop. */
export function desktopEntryOf(scheme: string): string {
  return `${scheme}.desktop`;
}

function describeApp({ scheme, identity, windowClass }: LinkScheme): string {
  const { name, icon, directory } = identity;
  const links = join(identity.path('userData'), 'launch');
  const command = [
    pathWithoutSpaces(process.execPath, join(links, 'node')),
    pathWithoutSpaces(directory, join(links, 'app')),
  ];
  return `[Desktop Entry]
Type=Application
Name=${name}
Icon=${icon}
Exec=${command.map(quoteIfNeeded).join(' ')} %u
MimeType=x-scheme-handler/${scheme};
NoDisplay=true
StartupWMClass=${windowClass}
`;
}

/** Matches paths that need no quotes in a desktop entry. */
const PLAIN_PATH = /^[\w@%+=:,./-]+$/;

/**
 * Returns the path, or a link to it if the path would need quotes. Outside of desktops such as
 * GNOME and KDE, `xdg-open` does not understand them.
 */
function pathWithoutSpaces(path: string, link: string): string {
  if (PLAIN_PATH.test(path) || !PLAIN_PATH.test(link)) return path;
  mkdirSync(dirname(link), { recursive: true, mode: 0o700 });
  rmSync(link, { force: true });
  symlinkSync(path, link);
  return link;
}

/** Quotes a path for a desktop entry if necessary. */
function quoteIfNeeded(path: string): string {
  const word = path.replaceAll('%', '%%');
  if (PLAIN_PATH.test(word)) return word;
  // Escaped once for the quoted word, and once more for the file.
  return `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`;
}
