import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeTextAtomic } from '../common/atomic-files.ts';

export interface CommandShimOptions {
  readonly ravkHome: string;
  /** The Node.js runtime that the app ships. */
  readonly nodeExecutablePath: string;
  /** The package installer that the app ships. */
  readonly pnpmEntryPath: string;
}

/** Folder in the harness home that comes first in the harness's search path. */
export const SHIM_FOLDER = '.desktop-bin';

/**
 * Creates the commands "node" and "pnpm" for the harness, which run what the app ships. Returns
 * their folder.
 */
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
    // Written atomically, because an empty script would do nothing and report success.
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
  // The first line selects UTF-8, because the console's own code page cannot represent every path.
  const line = command.map((part) => `"${part.replaceAll('%', '%%')}"`).join(' ');
  return {
    file: `${name}.cmd`,
    script: `@chcp 65001 >nul\r\n@echo off\r\n${line} %*\r\n`,
  };
}

function shellQuote(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}
