import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeTextAtomic } from '../common/atomic-files.ts';

export interface CommandShimOptions {
  readonly ravkHome: string;
  /** The script runtime that the app ships. */
  readonly nodeExecutablePath: string;
  /** The package installer that the app ships. */
  readonly pnpmEntryPath: string;
}

/** In the harness home. It comes first in the harness's search path. */
export const SHIM_FOLDER = '.desktop-bin';

/** Gives the harness the commands "node" and "pnpm", which run what the app ships. */
export async function ensureProfilePnpmShim(options: CommandShimOptions): Promise<string> {
  const folder = join(options.ravkHome, SHIM_FOLDER);
  await mkdir(folder, { recursive: true });
  // Left behind by older versions.
  await rm(join(folder, 'generations'), { recursive: true, force: true });

  const commands = {
    node: [options.nodeExecutablePath],
    pnpm: [options.nodeExecutablePath, options.pnpmEntryPath],
  };
  for (const [name, command] of Object.entries(commands)) {
    const shim = commandShim(name, command, process.platform);
    // Whole or not at all: an emptied one would do nothing, and call that a success.
    writeTextAtomic(join(folder, shim.file), shim.script, 0o755);
  }
  return folder;
}

export function commandShim(
  name: string,
  command: readonly string[],
  platform: NodeJS.Platform,
): { readonly file: string; readonly script: string } {
  if (platform !== 'win32') {
    return { file: name, script: `#!/bin/sh\nexec ${command.map(shellQuote).join(' ')} "$@"\n` };
  }
  // The first line keeps paths whole that the console's own code page cannot write.
  const line = command.map((part) => `"${part.replaceAll('%', '%%')}"`).join(' ');
  return {
    file: `${name}.cmd`,
    script: `@chcp 65001 >nul\r\n@echo off\r\n${line} %*\r\n`,
  };
}

function shellQuote(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}
