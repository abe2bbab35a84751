import { join } from 'node:path';
import { writeJsonAtomic } from '../../common/atomic-files.ts';
import { describeError } from '../../common/errors.ts';
import { readIfPresent } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { isRecord, isText } from '../../common/records.ts';
import type { AppServices } from '../app-services.ts';
import { type WhatsNewNotice, whatsNewRequests } from '../page-api.ts';

const VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z][0-9A-Za-z.-]{0,63})?$/;
const MAX_NOTE_BYTES = 64 * 1024;

/** Release notes of the running version, until the user has dismissed them. */
export interface WhatsNewService {
  /** Returns the notes, or null if there are none or the user has seen them. */
  read(): Promise<WhatsNewNotice | null>;
  /** Records that the user has seen the notes of this version. Returns false if that failed. */
  acknowledge(version: unknown): Promise<boolean>;
  /** Marks the notes of this version as seen, because nothing is new to a new user. */
  seedFreshInstall(): Promise<void>;
}

export interface WhatsNewOptions {
  readonly appVersion: string;
  /** Folder with the files "{version}.zh.md" and "{version}.en.md". */
  readonly directory: string;
  /** File with the version whose notes the user has seen. */
  readonly statePath: string;
  readonly log: Log;
}

export async function startWhatsNew(
  { platform, userData, requests, log }: AppServices,
  freshInstall: boolean,
): Promise<void> {
  const { version, resourcesDirectory } = platform.application;
  const whatsNew = createWhatsNewService({
    appVersion: version,
    directory: join(resourcesDirectory, 'whats-new'),
    statePath: join(userData, 'whats-new.json'),
    log: (line) => log(`[whats-new] ${line}`),
  });
  if (freshInstall) await whatsNew.seedFreshInstall();
  requests.handle(whatsNewRequests.read, whatsNew.read);
  requests.handle(whatsNewRequests.acknowledge, ([version]) => whatsNew.acknowledge(version));
}

export function createWhatsNewService(options: WhatsNewOptions): WhatsNewService {
  const { appVersion, directory, statePath, log } = options;

  async function readNotes(): Promise<WhatsNewNotice | null> {
    try {
      return await readWhatsNewNotes(directory, appVersion);
    } catch (error) {
      log(`could not read the notes for ${appVersion}: ${describeError(error)}`);
      return null;
    }
  }

  /**
   * Returns "unreadable" for a damaged file, or the user would see the same notes at every start.
   */
  async function readAcknowledged(): Promise<string | null | 'unreadable'> {
    try {
      const state: unknown = JSON.parse((await readIfPresent(statePath)) ?? 'null');
      return isRecord(state) && isText(state.acknowledgedVersion)
        ? state.acknowledgedVersion
        : null;
    } catch (error) {
      log(`could not read the acknowledged version: ${describeError(error)}`);
      return 'unreadable';
    }
  }

  function record(version: string, what: string, done: string): boolean {
    try {
      writeJsonAtomic(statePath, { acknowledgedVersion: version });
    } catch (error) {
      log(`could not record the ${what} version: ${describeError(error)}`);
      return false;
    }
    log(done);
    return true;
  }

  return Object.freeze<WhatsNewService>({
    async read() {
      const notes = await readNotes();
      if (!notes) return null;
      const seen = await readAcknowledged();
      return [notes.version, appVersion, 'unreadable'].some((version) => version === seen)
        ? null
        : notes;
    },
    async acknowledge(version) {
      const notes = await readNotes();
      if (!notes || version !== notes.version) {
        log('refused to acknowledge a version that is not the one on offer');
        return false;
      }
      return record(notes.version, 'acknowledged', `acknowledged the notes for ${notes.version}`);
    },
    async seedFreshInstall() {
      if ((await readAcknowledged()) !== null) return;
      record(appVersion, 'fresh-install', `fresh install: ${appVersion} recorded as seen`);
    },
  });
}

/** Returns the notes of this version. A prerelease without notes uses those of its release. */
async function readWhatsNewNotes(
  directory: string,
  appVersion: string,
): Promise<WhatsNewNotice | null> {
  if (!VERSION.test(appVersion)) return null;
  const [release = appVersion] = appVersion.split('-', 1);
  for (const version of new Set([appVersion, release])) {
    const [zh, en] = await Promise.all(
      ['zh', 'en'].map((language) => readNote(join(directory, `${version}.${language}.md`))),
    );
    if (zh || en) return { version, zh: zh ?? null, en: en ?? null };
  }
  return null;
}

async function readNote(path: string): Promise<string | null> {
  const text = (await readIfPresent(path))?.trim();
  return text && Buffer.byteLength(text) <= MAX_NOTE_BYTES ? text : null;
}
