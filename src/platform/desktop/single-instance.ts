import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, statSync, truncateSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { readJsonObject, writeJsonAtomic } from '../../common/atomic-files.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isPort, type LoopbackConnection } from '../../common/loopback.ts';
import { verifyState } from '../../common/pkce.ts';
import { isRecord, isText, parseJsonObject } from '../../common/records.ts';
import { setAsideUnless } from '../../common/set-aside.ts';
import { sleepSync } from '../../common/wait.ts';

/** Ensures that only one instance of the app runs for each user-data folder. */
export interface SingleInstance {
  /**
   * Takes the lock. Returns false if another instance has it, which then receives this command
   * line.
   */
  request(directory: string): boolean;
  /** Resolves when the other instance has received the command line, or does not respond. */
  otherNotified(): Promise<unknown>;
  /**
   * Call when this instance starts to quit. New instances then wait for its end instead of
   * contacting it.
   */
  beginQuit(): void;
}

/**
 * Timeout for an instance that has the lock but no address. It is starting or quitting, and a quit
 * can take 22 seconds.
 */
const ADDRESS_TIMEOUT_MS = 25_000;
const RETRY_DELAY_MS = 50;
const MESSAGE_TIMEOUT_MS = 3000;
const MAX_MESSAGE_LENGTH = 1_000_000;
const SQLITE_BUSY = 5;

export function createSingleInstance(options: {
  readonly commandLine: readonly string[];
  readonly onSecondInstance: (commandLine: readonly string[]) => void;
  readonly log: Log;
}): SingleInstance {
  let notified: Promise<unknown> = Promise.resolve();
  let removeAddress = () => {};

  return Object.freeze({
    request(directory: string) {
      mkdirSync(directory, { recursive: true, mode: 0o700 });
      const addressFile = join(directory, 'instance.json');
      const lockFile = join(directory, 'instance.lock');
      for (const path of [addressFile, lockFile]) setAsideUnless('file', path);
      const end = performance.now() + ADDRESS_TIMEOUT_MS;
      for (;;) {
        const lock = takeLock(lockFile);
        if (lock) {
          removeAddress = () => rmSync(addressFile, { force: true });
          removeAddress();
          process.once('exit', () => {
            removeAddress();
            lock.close();
          });
          listen(addressFile, options);
          return true;
        }
        const address = readAddress(addressFile);
        if (address) notified = notifyInstance(address, options.commandLine);
        if (address || performance.now() > end) return false;
        sleepSync(RETRY_DELAY_MS);
      }
    },
    otherNotified: () => notified,
    beginQuit: () => removeAddress(),
  });
}

/**
 * Takes the lock, or returns undefined if another process has it. A write lock of SQLite belongs to
 * the operating system: it ends with its process, even after a crash, and only one process can get
 * it. The file stays empty.
 */
function takeLock(path: string): DatabaseSync | undefined {
  const database = new DatabaseSync(path, { timeout: 0 });
  try {
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE');
    return database;
  } catch (error) {
    database.close();
    if (isRecord(error) && error.errcode === SQLITE_BUSY) return undefined;
    if (statSync(path).size === 0) throw error;
    // The file contains something else. Emptying it keeps the lock of another process valid,
    // replacing it would not.
    truncateSync(path);
    return takeLock(path);
  }
}

function listen(
  addressFile: string,
  { onSecondInstance, log }: Parameters<typeof createSingleInstance>[0],
): void {
  const failed = (error: unknown) =>
    log(`[desktop] later starts cannot reach this instance: ${describeError(error)}`);
  const token = randomBytes(32).toString('hex');
  const server: Server = createServer((socket) => {
    let message = '';
    socket.setEncoding('utf8');
    socket.setTimeout(MESSAGE_TIMEOUT_MS, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    socket.on('data', (part) => {
      message += part;
      if (message.length > MAX_MESSAGE_LENGTH) socket.destroy();
      if (!message.endsWith('\n')) return;
      const start = parseMessage(message);
      if (!start || !verifyState(token, start.token)) return void socket.destroy();
      socket.end();
      onSecondInstance(start.commandLine);
    });
  });
  server.unref();
  server.on('error', failed);
  server.listen(0, '127.0.0.1', () => {
    const address = server.address();
    try {
      if (isRecord(address)) writeJsonAtomic(addressFile, { port: address.port, token });
    } catch (error) {
      failed(error);
    }
  });
}

function notifyInstance({ port, token }: LoopbackConnection, commandLine: readonly string[]) {
  return new Promise<void>((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.setTimeout(MESSAGE_TIMEOUT_MS, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    socket.on('close', () => resolve());
    socket.resume();
    socket.write(`${JSON.stringify({ token, commandLine })}\n`);
  });
}

function readAddress(path: string): LoopbackConnection | undefined {
  const { port, token } = readJsonObject(path) ?? {};
  return isPort(port) && isText(token) ? { port, token } : undefined;
}

function parseMessage(message: string) {
  const start = parseJsonObject(message);
  return typeof start?.token === 'string' && Array.isArray(start.commandLine)
    ? { token: start.token, commandLine: start.commandLine.map(String) }
    : undefined;
}
