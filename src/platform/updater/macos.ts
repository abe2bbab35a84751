import { mkdir, readdir, readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { removeTree } from '../../common/files.ts';
import { parseJsonObject } from '../../common/records.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { SystemTool } from '../platform.ts';

/** A new bundle that lies beside the running one, checked. */
export interface StagedBundle {
  /** The folder that holds it, and nothing else. */
  readonly folder: string;
  readonly path: string;
  /** What its signature has to meet. */
  readonly requirement: string;
  /** The text of the file that names its version. */
  readonly description: string;
}

const DESCRIPTION = 'Contents/Resources/app/package.json';

/** The bundle that holds a path, if one does. */
export function appBundlePath(path: string): string | undefined {
  return /^(.*?\.app)\/Contents\//.exec(path)?.[1];
}

/** On the same disk as the running bundle, so that the two can be swapped by renaming. */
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
    // A link to the running app would pass for its update, and lead nowhere once that is moved.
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
 * The running app's own signature says what counts as the same app: its identifier, signed by its
 * maker's team. One without a maker names nothing but itself, and so no update passes. Answers what it
 * says.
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
 * Waits for the end of a process, for two minutes at most. Then the new bundle takes the place of the old
 * one, if it still is what was checked, and that one returns unless the new one opens.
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
# A person who logs out now must not be left without any app.
trap '' HUP INT TERM
if codesign --verify --deep --strict "-R=$5" "$3" &&
  [ "$(cat "$3/${DESCRIPTION}")" = "$6" ] &&
  mv "$2" "$4/previous"
then
  mv "$3" "$2" && open "$2" && exec rm -rf "$4"
  # The new version, once it runs, clears the folder, and there is nothing to return to.
  if [ -e "$4/previous" ] && { [ ! -e "$2" ] || mv "$2" "$4/refused"; }; then
    mv "$4/previous" "$2"
  fi
fi
[ -e "$4/previous" ] || rm -rf "$4"
exec open "$2"`;
  // Without the line ends that the shell takes off as well.
  const expected = description.replace(/\n+$/, '');
  const values = [String(processId), running, path, folder, requirement, expected];
  return {
    program: '/bin/sh',
    arguments: ['-c', script, 'sh', ...values],
    environment: { PATH: '/usr/bin:/bin' },
  };
}
