import { execFile, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { resolve as absolute, parse } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '../../common/errors.ts';
import type { Dialogs, PickOptions, Platform, SaveOptions, SystemName } from '../platform.ts';
import { systemCommands, type ToolCommand, type ToolOperations } from './tool-commands.ts';

/** Operations that the desktop's own programs do for the app. */
export interface DesktopTools
  extends Pick<Platform, 'openExternal' | 'openPath' | 'revealPath' | 'trashPath'>,
    Pick<Dialogs, 'showError'> {
  /**
   * Opens the address in the user's own browser, also if that is the program which the app runs
   * itself. Returns why it failed, or "".
   */
  openUserBrowser(program: string, address: string): Promise<string>;
  pick(options: PickOptions): Promise<readonly string[]>;
  pickSavePath(options: SaveOptions): Promise<string | undefined>;
}

/** Thrown if the desktop's program for an operation is not installed. */
export class MissingProgramError extends Error {
  override readonly name = 'MissingProgramError';
  readonly program: string;

  constructor(program: string) {
    super(`"${program}" is not installed.`);
    this.program = program;
  }
}

/**
 * Time after which a started program counts as successful. It may stay open, for example as the
 * browser.
 */
const LAUNCH_TIMEOUT_MS = 5000;
const MAX_TEXT_LENGTH = 4000;

export function createDesktopTools(options: {
  readonly system: SystemName;
  /**
   * Program that replaces the system's tools. Its arguments are the operation and its values, and
   * it prints the result.
   */
  readonly standIn: string | undefined;
}): DesktopTools {
  const { system, standIn } = options;

  function command<Operation extends keyof ToolOperations>(
    operation: Operation,
    ...values: ToolOperations[Operation]
  ): ToolCommand {
    return standIn
      ? { program: standIn, arguments: [operation, ...values] }
      : systemCommands[system][operation](...values);
  }

  /** Returns why it failed, or "". */
  async function open<
    Operation extends 'open-external' | 'open-user-browser' | 'open-path' | 'reveal-path',
  >(operation: Operation, ...values: ToolOperations[Operation]): Promise<string> {
    return standIn
      ? runAction(command(operation, ...values))
      : launch(command(operation, ...values), system);
  }

  async function pickSavePath(options: SaveOptions): Promise<string | undefined> {
    const { title, suggestion, filter } = options;
    const { dir, base } = parse(absolute(suggestion));
    const filterValues = filter ? [filter.name, filter.ending] : [];
    const chosen = await runDialog(command('pick-save-path', title, dir, base, ...filterValues));
    if (!chosen) return undefined;
    const ending = filter ? `.${filter.ending}` : '';
    if (chosen.toLowerCase().endsWith(ending.toLowerCase())) return chosen;
    const path = chosen + ending;
    // The dialog has only asked about replacing a file without the ending.
    return existsSync(path) ? pickSavePath({ ...options, suggestion: path }) : path;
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
    openUserBrowser: (program: string, address: string) =>
      open('open-user-browser', program, address),
    openPath: (path: string) => open('open-path', absolute(path)),
    revealPath: (path: string) => open('reveal-path', absolute(path)),
    trashPath: (path: string) => runAction(command('trash-path', absolute(path))),
    async pick({ kind, title, filter }: PickOptions) {
      // Random, because a file name can contain any fixed separator.
      const separator = randomUUID();
      const { name = '', ending = '' } = filter ?? {};
      const chosen = await runDialog(command(`pick-${kind}`, title, separator, name, ending));
      // `absolute` removes the slash that macOS adds to folders.
      return chosen
        .split(separator)
        .filter(Boolean)
        .map((path) => absolute(path));
    },
    pickSavePath,
    async showError(title: string, text: string) {
      // Very long texts and null characters make the system's tools fail.
      const readable = text.replaceAll('\0', '').slice(0, MAX_TEXT_LENGTH);
      const { failure } = await runTool(command('show-error', title, readable));
      if (failure) console.error(`${title}\n${text}`);
    },
  });
}

async function runDialog(command: ToolCommand): Promise<string> {
  const { output, failure } = await runTool(command);
  if (failure) throw failure;
  return output;
}

/** Runs a command without output. Returns why it failed, or "". */
async function runAction(command: ToolCommand): Promise<string> {
  const { failure } = await runTool(command);
  return failure?.message ?? '';
}

/** Starts a program that continues after the app has quit. Returns why it failed, or "". */
async function launch(command: ToolCommand, system: SystemName): Promise<string> {
  const ended = new Promise<string>((resolve) => {
    const child = spawn(command.program, command.arguments, {
      ...processOptions(command),
      detached: system !== 'win32',
      stdio: 'ignore',
    });
    child.once('error', (error) => resolve(toFailure(command, error).message));
    child.once('exit', (code) =>
      resolve(code === 0 ? '' : `"${command.program}" could not open it (${code}).`),
    );
  }).catch((error) => toFailure(command, error).message);
  const failure = await Promise.race([ended, sleep(LAUNCH_TIMEOUT_MS, '', { ref: false })]);
  return failure && command.fallback ? launch(command.fallback, system) : failure;
}

interface ToolResult {
  readonly output: string;
  readonly failure?: Error;
}

/** Runs a command and waits for the user. Ends it when the app exits. */
async function runTool(command: ToolCommand): Promise<ToolResult> {
  const result = await new Promise<ToolResult>((resolve) => {
    const child = execFile(
      command.program,
      command.arguments,
      // Some programs print warnings for as long as their dialog is open.
      { ...processOptions(command), maxBuffer: Number.POSITIVE_INFINITY },
      (error, output, warnings) => {
        process.off('exit', end);
        const closed = error?.code === command.cancelCode && !/cannot open display/.test(warnings);
        if (error && !closed) resolve({ output, failure: toFailure(command, error, warnings) });
        else resolve({ output: output.replace(/\r?\n$/, '') });
      },
    );
    const end = () => child.kill();
    process.once('exit', end);
  }).catch((error) => ({ output: '', failure: toFailure(command, error) }));
  return result.failure && command.fallback ? runTool(command.fallback) : result;
}

function processOptions({ environment }: ToolCommand) {
  return { env: { ...process.env, ...environment }, windowsHide: true };
}

function toFailure({ program }: ToolCommand, error: Error, output = ''): Error {
  if (errorCode(error) === 'ENOENT') return new MissingProgramError(program);
  return new Error(output.trim() || error.message);
}
