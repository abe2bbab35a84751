import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { onChildEnd } from './child-end.ts';

/** The environment variables of a process. */
export type EnvironmentVariables = Readonly<Record<string, string | undefined>>;

export interface ShellCapture {
  readonly file: string;
  readonly args: readonly string[];
  readonly timeout: number;
  parse(output: string): EnvironmentVariables;
}

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const REPLACEMENT_CHARACTER = '\ufffd';
/** Separates the variables from everything that the user's shell profile prints. */
const OUTPUT_START = 'ORVANE-ENVIRONMENT';

let resolvedShellEnvironment: Promise<EnvironmentVariables> | undefined;

/**
 * Returns the environment of the user's login shell. An app that was started from the desktop lacks
 * what the shell profile sets, such as the search path. Captured once per process. Never rejects.
 */
export function prewarmShellEnvironment(): Promise<EnvironmentVariables> {
  resolvedShellEnvironment ??= captureEnvironment(shellCapture()).catch(() => process.env);
  return resolvedShellEnvironment;
}

export function shellCapture(
  platform: NodeJS.Platform = process.platform,
  own: EnvironmentVariables = process.env,
): ShellCapture {
  if (platform !== 'win32') {
    return {
      file: own.SHELL || '/bin/sh',
      // Works in every shell. The second `env` is for systems whose `env` does not support "-0".
      args: ['-l', '-i', '-c', `echo ${OUTPUT_START}; env -0; env`],
      timeout: 10_000,
      parse: parseEnvOutputs,
    };
  }
  const command = [
    '[Console]::OutputEncoding = [System.Text.Encoding]::UTF8',
    '. $PROFILE 2>$null',
    'Get-ChildItem Env: | ForEach-Object { "$($_.Name)=$($_.Value)" }',
  ].join('; ');
  return {
    file: 'powershell',
    args: ['-NoLogo', '-NonInteractive', '-OutputFormat', 'Text', '-Command', command],
    timeout: 15_000,
    parse: (output) => withoutUndecodableValues(parseEnvOutput(output, /\r?\n/), own),
  };
}

/**
 * Rejects if the shell fails, prints too much or takes too long, and if the output has no search
 * path, for example because the profile has started another shell. No program would be found
 * without it.
 */
export async function captureEnvironment(capture: ShellCapture): Promise<EnvironmentVariables> {
  const shell = spawn(capture.file, capture.args, {
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
    // In the app's own session, an interactive shell would take over the terminal that the app was
    // started from.
    detached: process.platform !== 'win32',
  });
  const kill = () => killWithChildren(shell);
  process.once('exit', kill);
  try {
    const environment = capture.parse(await readOutput(shell, capture.timeout));
    if (!hasSearchPath(environment)) throw new Error('The shell printed no search path.');
    return environment;
  } finally {
    kill();
    shell.stdout.destroy();
    process.off('exit', kill);
  }
}

function readOutput(
  shell: ChildProcessByStdio<null, Readable, null>,
  timeout: number,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    shell.stdout.on('data', (chunk: Buffer) => {
      chunks.push(chunk);
      size += chunk.length;
      if (size > MAX_OUTPUT_BYTES) reject(new Error('The shell printed too much.'));
    });
    setTimeout(() => reject(new Error('The shell took too long.')), timeout).unref();
    shell.once('error', reject);
    onChildEnd(shell, (code) => {
      if (code === 0) resolve(Buffer.concat(chunks).toString('utf8'));
      else reject(new Error('The shell failed.'));
    });
  });
}

/** Uses SIGKILL, because interactive shells ignore SIGTERM. */
function killWithChildren(shell: ChildProcess): void {
  if (shell.pid === undefined || shell.exitCode !== null || shell.signalCode !== null) return;
  try {
    if (process.platform === 'win32') shell.kill();
    else process.kill(-shell.pid, 'SIGKILL');
  } catch {
    // The shell has just exited.
  }
}

function hasSearchPath(environment: EnvironmentVariables): boolean {
  return Object.entries(environment).some(([name, value]) => /^path$/i.test(name) && value);
}

/**
 * Parses the output of `env -0`. If that is missing, parses the output of `env`, which cuts off
 * multi-line values.
 */
function parseEnvOutputs(output: string): EnvironmentVariables {
  const variables = output.split(`${OUTPUT_START}\n`).at(-1) ?? '';
  const kill = variables.lastIndexOf('\0');
  return kill < 0
    ? parseEnvOutput(variables, '\n')
    : parseEnvOutput(variables.slice(0, kill), '\0');
}

/**
 * Parses lines of the form NAME=value. The last line for a name counts. Other lines belong to
 * multi-line values and are skipped.
 */
export function parseEnvOutput(output: string, lineEnd: string | RegExp): EnvironmentVariables {
  const lines = output.split(lineEnd).map((line) => /^([^=]+)=(.*)$/s.exec(line));
  return Object.fromEntries(lines.flatMap((line) => (line ? [[line[1], line[2]]] : [])));
}

/**
 * Replaces values that the console has damaged, because its code page lacks a character, by the
 * app's own copy.
 */
export function withoutUndecodableValues(
  captured: EnvironmentVariables,
  own: EnvironmentVariables,
): EnvironmentVariables {
  return Object.fromEntries(
    Object.entries(captured)
      .map(([name, value]) => [name, value?.includes(REPLACEMENT_CHARACTER) ? own[name] : value])
      .filter(([, value]) => value !== undefined),
  );
}
