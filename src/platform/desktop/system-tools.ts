import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import type { SystemTool } from '../platform.ts';

/** Runs the system's own programs, and installers. */
export interface SystemTools {
  /** Returns the program's output. Rejects if the program fails. */
  run(tool: SystemTool, signal?: AbortSignal): Promise<string>;
  /** Starts a program that continues after the app has quit. */
  start(tool: SystemTool): Promise<StartedTool>;
}

export interface StartedTool {
  readonly processId: number;
  end(): void;
}

/** Path of the program that reads and writes the Windows registry. */
export const REGISTRY_TOOL = win32.join(
  process.env.SystemRoot ?? 'C:\\Windows',
  'System32',
  'reg.exe',
);

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;

/**
 * `standIn` is a program that replaces all others. Its arguments are the operation, the program and
 * its arguments.
 */
export function createSystemTools(standIn: string | undefined): SystemTools {
  const resolve = (operation: string, tool: SystemTool): SystemTool =>
    standIn
      ? { ...tool, program: standIn, arguments: [operation, tool.program, ...tool.arguments] }
      : tool;

  return Object.freeze<SystemTools>({
    async run(tool, signal) {
      const { program, arguments: values, environment } = resolve('run-tool', tool);
      const { stdout } = await promisify(execFile)(program, values, {
        env: { ...process.env, ...environment },
        maxBuffer: MAX_OUTPUT_BYTES,
        windowsHide: true,
        ...(signal && { signal }),
      });
      return stdout;
    },
    async start(tool) {
      const { program, arguments: values, environment } = resolve('start-tool', tool);
      const child = spawn(program, values, {
        env: { ...process.env, ...environment },
        detached: true,
        stdio: 'ignore',
      });
      await once(child, 'spawn');
      child.unref();
      return { processId: Number(child.pid), end: () => void child.kill() };
    },
  });
}
