import { mkdir, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { removeTree } from '../../common/files.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { Tool } from '../platform.ts';

/** A new bundle that lies beside the running one, checked. */
export interface StagedBundle {
  /** The folder that holds it, and nothing else. */
  readonly folder: string;
  readonly path: string;
}

/** The bundle that holds a path, if one does. */
export function appBundlePath(path: string): string | undefined {
  return /^(.*?\.app)\/Contents\//.exec(path)?.[1];
}

/** On the same disk as the running bundle, so that the two can be swapped by renaming. */
export async function stageBundle(
  archive: string,
  running: string,
  tools: SystemTools,
  signal: AbortSignal,
): Promise<StagedBundle> {
  const folder = join(dirname(running), `.${basename(running)}.update`);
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
    await requireSameSigner(path, running, tools, signal);
    return { folder, path };
  } catch (error) {
    await removeTree(folder);
    throw error;
  }
}

/**
 * The running app's own signature says what counts as the same app: its identifier, signed by its
 * maker's team. One without a maker names nothing but itself, and so no update passes.
 */
async function requireSameSigner(
  bundle: string,
  running: string,
  tools: SystemTools,
  signal: AbortSignal,
): Promise<void> {
  const codesign = (...values: readonly string[]) =>
    tools.run({ program: '/usr/bin/codesign', arguments: values }, signal);
  const described = await codesign('--display', '-r-', running);
  const requirement = /designated => (.+)/.exec(described)?.[1];
  if (!requirement) throw new Error('The running app is not signed');
  await codesign('--verify', '--deep', '--strict', `-R=${requirement}`, bundle);
}

/**
 * Waits for the end of a process, for two minutes at most, then puts the new bundle in the place of
 * the old one, or that one back, and opens what is there.
 */
export function swapBundles(
  { folder, path }: StagedBundle,
  running: string,
  processId: number,
  opener = '/usr/bin/open',
): Tool {
  const script = `
turns=0
while kill -0 "$1" 2>/dev/null; do
  turns=$((turns + 1))
  [ "$turns" -gt 600 ] && exit 1
  sleep 0.2
done
# A person who logs out now must not be left without any app.
trap '' HUP INT TERM
if mv "$2" "$4/previous"; then
  mv "$3" "$2" || mv "$4/previous" "$2"
fi
[ -e "$2" ] && rm -rf "$4"
exec "$5" "$2"`;
  return {
    program: '/bin/sh',
    arguments: ['-c', script, 'sh', String(processId), running, path, folder, opener],
    environment: { PATH: '/usr/bin:/bin' },
  };
}
