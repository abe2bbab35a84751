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
  /** By which a Linux desktop tells that a window is the app's. */
  readonly windowClass: string;
  readonly identity: Pick<Identity, 'name' | 'icon' | 'directory' | 'path'>;
}

/** Answers why the system refuses; empty when links of the scheme start the app from now on. */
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

/** The program is Node, so the app's own directory stands before the link. */
const STEPS: Readonly<Record<SystemName, (link: LinkScheme) => Promise<readonly SystemTool[]>>> = {
  async linux({ scheme, identity, windowClass }) {
    const entry = desktopEntryOf(scheme);
    const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
    const folder = join(data, 'applications');
    mkdirSync(folder, { recursive: true });
    writeTextAtomic(join(folder, entry), describeApp({ scheme, identity, windowClass }));
    return [{ program: 'xdg-mime', arguments: ['default', entry, `x-scheme-handler/${scheme}`] }];
  },
  /** The bundle's own description names the schemes; the system is told to read it. */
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

/** The file that describes the app to a Linux desktop. */
export function desktopEntryOf(scheme: string): string {
  return `${scheme}.desktop`;
}

function describeApp({ scheme, identity, windowClass }: LinkScheme): string {
  const { name, icon, directory } = identity;
  const links = join(identity.path('userData'), 'launch');
  const command = [
    withoutBlanks(process.execPath, join(links, 'node')),
    withoutBlanks(directory, join(links, 'app')),
  ];
  return `[Desktop Entry]
Type=Application
Name=${name}
Icon=${icon}
Exec=${command.map(asWord).join(' ')} %u
MimeType=x-scheme-handler/${scheme};
NoDisplay=true
StartupWMClass=${windowClass}
`;
}

/** Characters that a path can contain without being quoted. */
const PLAIN_PATH = /^[\w@%+=:,./-]+$/;

/**
 * Returns the path, or a link to it if the path would have to be quoted. Without a desktop such as
 * GNOME or KDE, `xdg-open` does not understand quotes.
 */
function withoutBlanks(path: string, link: string): string {
  if (PLAIN_PATH.test(path) || !PLAIN_PATH.test(link)) return path;
  mkdirSync(dirname(link), { recursive: true, mode: 0o700 });
  rmSync(link, { force: true });
  symlinkSync(path, link);
  return link;
}

/** Quotes a path for a desktop entry if necessary. */
function asWord(path: string): string {
  const word = path.replaceAll('%', '%%');
  if (PLAIN_PATH.test(word)) return word;
  // Escaped once for the quoted word, and once more for the file.
  return `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`;
}
