import { spawn } from 'node:child_process';
import { onChildEnd } from '../child-end.ts';

export interface CommandResult {
  /** Null if the tool was killed or could not be started. */
  readonly code: number | null;
  readonly stdout: string;
  readonly stderr: string;
}

/** Runs a system tool until it exits. Never rejects. */
export type RunCommand = (tool: string, args: readonly string[]) => Promise<CommandResult>;

const COMMAND_TIMEOUT_MS = 10_000;
const MAX_OUTPUT_LENGTH = 65_536;

export const runCommand: RunCommand = (tool, args) =>
  new Promise((resolve) => {
    const child = spawn(tool, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      timeout: COMMAND_TIMEOUT_MS,
      killSignal: 'SIGKILL',
    });
    const output = { stdout: '', stderr: '' };
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream].setEncoding('utf8').on('data', (text) => {
        output[stream] = (output[stream] + text).slice(-MAX_OUTPUT_LENGTH);
      });
    }
    child.once('error', ({ message }) => resolve({ code: null, stdout: '', stderr: message }));
    onChildEnd(child, (code) => resolve({ code, ...output }));
  });
