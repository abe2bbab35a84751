import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import type { SystemTool } from '../platform.ts';

/** Windows needs several seconds for the first script after a start. */
const TIMEOUT_MS = 30_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/** First line of scripts that print paths, which can contain the user's Chinese name. */
export const PRINT_UTF8 = '[Console]::OutputEncoding = [Text.Encoding]::UTF8\n';

/**
 * Returns the command that runs a script on Windows and fails at its first error. Values belong in
 * the environment, never inside the script.
 */
export function powerShell(
  script: string,
  environment: Readonly<Record<string, string>> = {},
): SystemTool {
  const system = process.env.SystemRoot ?? 'C:\\Windows';
  const fullScript = `$ErrorActionPreference = 'Stop'\n$ProgressPreference = 'SilentlyContinue'\n${script}`;
  return {
    program: win32.join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    arguments: [
      '-NoProfile',
      '-NonInteractive',
      // Otherwise errors of an encoded script are XML.
      '-OutputFormat',
      'Text',
      // Encoded, because the rules for quotation marks differ between programs on Windows.
      '-EncodedCommand',
      Buffer.from(fullScript, 'utf16le').toString('base64'),
    ],
    environment,
  };
}

/** Runs a script and returns what it has printed, in UTF-8. Rejects if the script fails. */
export async function runPowerShell(
  script: string,
  environment: Readonly<Record<string, string>> = {},
): Promise<string> {
  const command = powerShell(PRINT_UTF8 + script, environment);
  const { stdout } = await promisify(execFile)(command.program, command.arguments, {
    env: { ...process.env, ...command.environment },
    timeout: TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
    windowsHide: true,
  });
  return stdout;
}
