import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFileDurably } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import { createQueue } from '../../common/queue.ts';
import { parseJson } from '../../common/records.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import { type ChromeProfileInfo, parseChromeProfileInfo } from './status.ts';

/** Stores which of the user's Chrome profiles the app accepts. */
export interface DesignationStore {
  load(): Promise<ChromeProfileInfo | undefined>;
  save(profile: ChromeProfileInfo): Promise<void>;
}

export function createDesignationStore(path: string, log: AgentBrowserLog): DesignationStore {
  // Runs one save after another, so that the latest profile remains.
  const enqueue = createQueue();

  function save(profile: ChromeProfileInfo): Promise<void> {
    return enqueue(async () => {
      await mkdir(dirname(path), { recursive: true });
      await writeFileDurably(path, `${JSON.stringify(profile)}\n`);
    });
  }

  return Object.freeze<DesignationStore>({
    async load() {
      const text = await readFile(path, 'utf8').catch(() => '');
      const record = parseJson(text)?.value;
      const profile = parseChromeProfileInfo(record);
      // Older versions stored the name of the user's Google account there.
      if (profile && 'profileLabel' in Object(record)) {
        await save(profile).catch((error) =>
          log(
            'could not clear the old profile label from the designated Chrome profile',
            errorClassOf(error),
          ),
        );
      }
      return profile;
    },
    save,
  });
}
