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

const OUTPUT_LIMIT = 16 * 1024 * 1024;
const REPLACEMENT_CHARACTER = '\ufffd';
/** Comes after whatever the person's profile has to say. */
const OUTPUT_START = 'ORVANE-ENVIRONMENT';

let resolvedShellEnvironment: Promise<EnvironmentVariables> | undefined;

/**
 * The environment of the person's login shell: an app that the desktop started lacks what their
 * profile sets, above all where their tools are. Captured once in a process, and never fails.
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
      // Every shell understands this, whatever its language. The second `env` is for systems whose
      // `env` knows no "-0".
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
 * Rejects when the shell fails, says too much or takes too long, and when it gave way to another one
 * that says nothing: no program would be found with what is left.
 */
export async function captureEnvironment(capture: ShellCapture): Promise<EnvironmentVariables> {
  const shell = spawn(capture.file, capture.args, {
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
    // In our own session an interactive shell would take the terminal that the app was started from.
    detached: process.platform !== 'win32',
  });
  const end = () => killWithChildren(shell);
  process.once('exit', end);
  try {
    const environment = capture.parse(await readOutput(shell, capture.timeout));
    if (!hasSearchPath(environment)) throw new Error('The shell told no search path.');
    return environment;
  } finally {
    end();
    shell.stdout.destroy();
    process.off('exit', end);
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
      if (size > OUTPUT_LIMIT) reject(new Error('The shell printed too much.'));
    });
    setTimeout(() => reject(new Error('The shell took too long.')), timeout).unref();
    shell.once('error', reject);
    onChildEnd(shell, (code) => {
      if (code === 0) resolve(Buffer.concat(chunks).toString('utf8'));
      else reject(new Error('The shell failed.'));
    });
  });
}

/** Hard, because an interactive shell ignores every polite signal. */
function killWithChildren(shell: ChildProcess): void {
  if (shell.pid === undefined || shell.exitCode !== null || shell.signalCode !== null) return;
  try {
    if (process.platform === 'win32') shell.kill();
    else process.kill(-shell.pid, 'SIGKILL');
  } catch {
    // It ended in this very moment.
  }
}

function hasSearchPath(environment: EnvironmentVariables): boolean {
  return Object.entries(environment).some(([name, value]) => /^path$/i.test(name) && value);
}

/** What `env -0` says, or else what `env` says, which cuts values of several lines. */
function parseEnvOutputs(output: string): EnvironmentVariables {
  const told = output.split(`${OUTPUT_START}\n`).at(-1) ?? '';
  const end = told.lastIndexOf('\0');
  return end < 0 ? parseEnvOutput(told, '\n') : parseEnvOutput(told.slice(0, end), '\0');
}

/** A later line of the same name wins; a line without a name belongs to a value of several lines. */
export function parseEnvOutput(output: string, lineEnd: string | RegExp): EnvironmentVariables {
  const lines = output.split(lineEnd).map((line) => /^([^=]+)=(.*)$/s.exec(line));
  return Object.fromEntries(lines.flatMap((line) => (line ? [[line[1], line[2]]] : [])));
}

/** The console garbles letters that its code page lacks. The app's own copy of such a value is whole. */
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
