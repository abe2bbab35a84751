import { copyFile, mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { readJsonObject, writeTextAtomic } from '../../common/atomic-files.ts';
import { isFiniteNumber, isRecord, serialize } from '../../common/records.ts';

/** Folder in the harness home for removed and repaired launch agents. Also counts repairs. */
export type QuarantineFolder = ReturnType<typeof openQuarantineFolder>;

export function openQuarantineFolder(ravkHome: string, now: () => Date) {
  const folder = join(ravkHome, 'recovery');
  const ledger = join(folder, 'launch-agent-ledger.json');
  /** A `Map`, because a label can be any word, even the name of an object's built-in member. */
  const readLedger = () => new Map(Object.entries(readJsonObject(ledger) ?? {}));

  async function copyTo(kind: string, path: string): Promise<string> {
    const target = join(folder, kind, now().toISOString().replace(/[:.]/g, '-'));
    await mkdir(target, { recursive: true });
    const copy = join(target, basename(path));
    await copyFile(path, copy);
    return copy;
  }

  function repairsOf(label: string): number {
    const entry = readLedger().get(label);
    return isRecord(entry) && isFiniteNumber(entry.repairs) ? entry.repairs : 0;
  }

  return Object.freeze({
    repairsOf,
    /** Returns the number of repairs, including this one. */
    async countRepair(label: string): Promise<number> {
      const repairs = repairsOf(label) + 1;
      const entries = readLedger().set(label, { repairs, lastRepairAt: now().toISOString() });
      await mkdir(folder, { recursive: true });
      writeTextAtomic(ledger, serialize(Object.fromEntries(entries)));
      return repairs;
    },

    /** Copies the file. Returns the path of the copy. */
    backUp: (path: string) => copyTo('repaired-components', path),
    /**
     * Copies and deletes the file, because it cannot be renamed to a harness home on another disk.
     * Returns its new path.
     */
    async quarantine(path: string): Promise<string> {
      const copy = await copyTo('quarantined-components', path);
      await rm(path);
      return copy;
    },
  });
}
