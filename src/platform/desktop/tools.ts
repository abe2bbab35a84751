import { execFile, spawn } from 'node:child_process';
import { resolve as absolute } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '../../common/errors.ts';
import type { Dialogs, Platform, SystemName } from '../platform.ts';
import { type Command, type Operations, systemCommands } from './tool-commands.ts';

/** What the desktop's own programs do for the app. */
export interface Tools
  extends Pick<Platform, 'openExternal' | 'openPath'>,
    Pick<Dialogs, 'showError'> {
  pickFolder(title: string): Promise<string | undefined>;
}

/** The program that was started may itself become the browser, and stay. */
const OPENING_LIMIT = 5000;

export function createTools(options: {
  readonly system: SystemName;
  /** A program asked in place of the system's: "OPERATION VALUE…", answered on stdout. */
  readonly standIn: string | undefined;
}): Tools {
  const { system, standIn } = options;

  function command<Operation extends keyof Operations>(
    operation: Operation,
    ...values: Operations[Operation]
  ): Command {
    return standIn
      ? { program: standIn, arguments: [operation, ...values] }
      : systemCommands[system][operation](...values);
  }

  /** Answers why it failed; empty on success. */
  async function open(operation: 'open-external' | 'open-path', target: string) {
    if (!standIn) return launch(command(operation, target), system);
    const answer = await ask(command(operation, target));
    return answer.failure ?? answer.output;
  }

  return Object.freeze({
    async openExternal(address: string) {
      const { protocol, href } = new URL(address);
      if (protocol !== 'https:' && protocol !== 'http:') {
        throw new Error(`Only web addresses open in the browser, not "${protocol}".`);
      }
      const failure = await open('open-external', href);
      if (failure) throw new Error(failure);
    },
    openPath: (path: string) => open('open-path', absolute(path)),
    async pickFolder(title: string) {
      const answer = await ask(command('pick-folder', title));
      if (answer.failure !== undefined) throw new Error(answer.failure);
      return answer.output || undefined;
    },
    async showError(title: string, text: string) {
      const { failure } = await ask(command('show-error', title, text));
      if (failure !== undefined) console.error(`${title}\n${text}`);
    },
  });
}

/** Starts a program that outlives the app and has nothing of it. */
function launch(command: Command, system: SystemName): Promise<string> {
  const child = spawn(command.program, command.arguments, {
    ...surroundings(command),
    detached: system !== 'win32',
    stdio: 'ignore',
  });
  const ended = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(describeFailure(command, error)));
    child.once('exit', (code) =>
      resolve(code === 0 ? '' : `"${command.program}" could not open it (${code}).`),
    );
  });
  return Promise.race([ended, sleep(OPENING_LIMIT, '', { ref: false })]);
}

interface Answer {
  readonly output: string;
  readonly failure?: string;
}

/** Waits for the person's answer, and takes the question away when the app ends. */
function ask(command: Command): Promise<Answer> {
  return new Promise((resolve) => {
    const child = execFile(
      command.program,
      command.arguments,
      // Some programs write warnings for as long as their dialog is open.
      { ...surroundings(command), maxBuffer: Number.POSITIVE_INFINITY },
      (error, output, warnings) => {
        process.off('exit', end);
        const closed = error?.code === command.closedCode && !/cannot open display/.test(warnings);
        if (error && !closed) resolve({ output, failure: describeFailure(command, error) });
        else resolve({ output: output.replace(/\r?\n$/, '') });
      },
    );
    const end = () => child.kill();
    process.once('exit', end);
  });
}

function surroundings({ environment }: Command) {
  return { env: { ...process.env, ...environment }, windowsHide: true };
}

function describeFailure({ program }: Command, error: Error): string {
  return errorCode(error) === 'ENOENT' ? `"${program}" is not installed.` : error.message;
}
