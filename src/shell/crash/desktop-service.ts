import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject, writeJsonAtomic } from '../../common/atomic-files.ts';
import { describeWithStack } from '../../common/errors.ts';
import { TAIL_BYTES, tailFile } from '../../common/file-tail.ts';
import { redact } from '../../common/redact.ts';
import { isSemver } from '../../common/version.ts';
import {
  type CrashKind,
  type CrashPlatform,
  type CrashReport,
  isCrashReportFileName,
  isUuid,
  outboxDir,
} from './crash-report.ts';

export interface DesktopServiceOptions {
  /** Folder for all files of this service. */
  readonly stateDir: string;
  readonly logPath: string;
  readonly version: string;
  /** Name of the operating system, such as "darwin". */
  readonly platform: string;
  /** Name of the processor's architecture, such as "arm64". */
  readonly arch: string;
}

const MAX_REPORTS = 50;
const MAX_MESSAGE_LENGTH = 4000;
const LOG_LINES = 100;
const MAX_LINE_LENGTH = 2000;

/** Saves the latest crashes of an installed app, each with the end of its log. */
export class DesktopService {
  readonly #options: DesktopServiceOptions;
  readonly #platform: CrashPlatform;
  readonly #installationId: string;
  readonly #outbox: string;
  /** File that exists while a session runs, and after a session that ended unexpectedly. */
  readonly #marker: string;
  #sessionId = randomUUID();

  /** Throws if the folder cannot be written, or if the version is invalid. */
  constructor(options: DesktopServiceOptions) {
    this.#options = options;
    this.#platform = desktopPlatform(options.platform, options.arch);
    if (!isSemver(options.version)) throw new Error('Invalid application version');
    this.#outbox = outboxDir(options.stateDir);
    this.#marker = join(options.stateDir, 'session.json');
    mkdirSync(this.#outbox, { recursive: true, mode: 0o700 });
    const installation = join(options.stateDir, 'installation.json');
    if (!existsSync(installation)) writeJsonAtomic(installation, { id: randomUUID() });
    const id = readJsonObject(installation)?.id;
    if (!isUuid(id)) throw new Error('Invalid installation ID');
    this.#installationId = id;
  }

  beginSession(): void {
    this.#sessionId = randomUUID();
    writeJsonAtomic(this.#marker, { eventId: this.#sessionId, version: this.#options.version });
  }

  markCleanExit(): void {
    rmSync(this.#marker, { force: true });
  }

  /** Saves the crash of the app's own process. A session has only one. */
  captureFatal(error: unknown): void {
    this.capture('main-crash', describeWithStack(error), this.#sessionId);
  }

  capture(kind: CrashKind, message: string, eventId: string = randomUUID()): void {
    const path = join(this.#outbox, `${eventId}.json`);
    if (existsSync(path)) return;
    const reports = this.#ordered();
    for (const { name } of reports.slice(0, Math.max(0, reports.length - MAX_REPORTS + 1))) {
      rmSync(join(this.#outbox, name), { force: true });
    }
    writeJsonAtomic(path, {
      eventId,
      installationId: this.#installationId,
      version: this.#options.version,
      platform: this.#platform,
      kind,
      occurredAt: new Date().toISOString(),
      sequence: (reports.at(-1)?.sequence ?? -1) + 1,
      message: redact(message).slice(0, MAX_MESSAGE_LENGTH),
      ...tailLog(this.#options.logPath),
    } satisfies CrashReport);
  }

  /** Returns the records from the oldest to the newest. Unreadable ones come first. */
  #ordered() {
    return readdirSync(this.#outbox, { withFileTypes: true })
      .filter((entry) => entry.isFile() && isCrashReportFileName(entry.name))
      .map(({ name }) => {
        const path = join(this.#outbox, name);
        return { name, sequence: recordSequence(path), modifiedAt: statSync(path).mtimeMs };
      })
      .toSorted((a, b) => a.sequence - b.sequence || a.modifiedAt - b.modifiedAt);
  }
}

function desktopPlatform(platform: string, arch: string): CrashPlatform {
  if (platform === 'darwin' && arch === 'arm64') return 'mac';
  if (platform === 'darwin' && arch === 'x64') return 'mac-intel';
  if (platform === 'win32' && arch === 'x64') return 'windows';
  throw new Error(`Unsupported desktop platform: ${platform}/${arch}`);
}

function recordSequence(path: string): number {
  const sequence = readJsonObject(path)?.sequence;
  return Number.isSafeInteger(sequence) && Number(sequence) >= 0 ? Number(sequence) : -1;
}

function tailLog(path: string): Pick<CrashReport, 'lines' | 'logStatus'> {
  const { status, lines } = tailFile(path, LOG_LINES);
  if (status !== 'ok') return { lines: [], logStatus: status };
  const partly = lines.length < LOG_LINES && statSync(path).size > TAIL_BYTES;
  const cut = partly || lines.some((line) => line.length > MAX_LINE_LENGTH);
  return {
    lines: lines.map((line) => redact(line).slice(0, MAX_LINE_LENGTH)),
    logStatus: cut ? 'truncated' : 'ok',
  };
}
