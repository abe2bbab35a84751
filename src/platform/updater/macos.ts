import { mkdir, readdir, readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { removeTree } from '../../common/files.ts';
import { parseJsonObject } from '../../common/records.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { SystemTool } from '../platform.ts';

/** A verified new bundle next to the running one. */
export interface StagedBundle {
  /** Folder that contains only the bundle. */
  readonly folder: string;
  readonly path: string;
  /** Code-signing requirement that the bundle must meet. */
  readonly requirement: string;
  /** Content of the bundle's package.json, which contains the version. */
  readonly description: string;
}

const DESCRIPTION = 'Contents/Resources/app/package.json';

/** Returns the ".app" bundle that contains the path, or undefined. */
export function appBundlePath(path: string): string | undefined {
  return /^(.*?\.app)\/Contents\//.exec(path)?.[1];
}

/** Returns a folder on the same disk as the running bundle, so that renaming can swap the two. */
export function stagingFolder(running: string): string {
  return join(dirname(running), `.${basename(running)}.update`);
}

export async function stageBundle(
  archive: string,
  running: string,
  {
    tools,
    requireNewer,
    signal,
  }: {
    readonly tools: SystemTools;
    readonly requireNewer: (version: string) => void;
    readonly signal: AbortSignal;
  },
): Promise<StagedBundle> {
  const folder = stagingFolder(running);
  await removeTree(folder);
  await mkdir(folder);
  try {
    const unpack = { program: '/usr/bin/ditto', arguments: ['-x', '-k', archive, folder] };
    await tools.run(unpack, signal);
    const entries = await readdir(folder, { withFileTypes: true });
    // A link to the running app would pass the checks, but lead nowhere after the app was moved.
    const app = entries.find((entry) => entry.isDirectory() && entry.name.endsWith('.app'));
    if (!app) throw new Error('The archive holds no application');
    const path = join(folder, app.name);
    const requirement = await requireSameSigner(path, running, tools, signal);
    const description = await readFile(join(path, DESCRIPTION), 'utf8');
    requireNewer(String(parseJsonObject(description)?.version));
    return { folder, path, requirement, description };
  } catch (error) {
    await removeTree(folder);
    throw error;
  }
}

/**
 * Verifies that the bundle meets the signing requirement of the running app, and returns it. The
 * requirement contains the identifier and the developer's team. An app that was not signed by a
 * developer accepts no update, because its requirement only matches itself.
 */
async function requireSameSigner(
  bundle: string,
  running: string,
  tools: SystemTools,
  signal: AbortSignal,
): Promise<string> {
  const codesign = (...values: readonly string[]) =>
    tools.run({ program: '/usr/bin/codesign', arguments: values }, signal);
  const described = await codesign('--display', '-r-', running);
  const requirement = /designated => (.+)/.exec(described)?.[1];
  if (!requirement) throw new Error('The running app is not signed');
  await codesign('--verify', '--deep', '--strict', `-R=${requirement}`, bundle);
  return requirement;
}

/**
 * Returns a tool that waits up to two minutes for a process to exit, and then replaces the running
 * bundle. It verifies the new bundle again before, and restores the old one if the new one does not
 * open.
 */
export function swapBundles(
  { folder, path, requirement, description }: StagedBundle,
  running: string,
  processId: number,
): SystemTool {
  const script = `
turns=0
while kill -0 "$1" 2>/dev/null; do
  turns=$((turns + 1))
  [ "$turns" -gt 600 ] && exit 1
  sleep 0.2
done
# A logout must not interrupt this and leave the user without an app.
trap '' HUP INT TERM
if codesign --verify --deep --strict "-R=$5" "$3" &&
  [ "$(cat "$3/${DESCRIPTION}")" = "$6" ] &&
  mv "$2" "$4/previous"
then
  mv "$3" "$2" && open "$2" && exec rm -rf "$4"
  # If the new version has started, it has deleted the folder, and nothing is restored.
  if [ -e "$4/previous" ] && { [ ! -e "$2" ] || mv "$2" "$4/refused"; }; then
    mv "$4/previous" "$2"
  fi
fi
[ -e "$4/previous" ] || rm -rf "$4"
exec open "$2"`;
  // The shell's command substitution removes them as well.
  const expected = description.replace(/\n+$/, '');
  const values = [String(processId), running, path, folder, requirement, expected];
  return {
    program: '/bin/sh',
    arguments: ['-c', script, 'sh', ...values],
    environment: { PATH: '/usr/bin:/bin' },
  };
}
