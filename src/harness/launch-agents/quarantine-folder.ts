import { copyFile, mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { readJsonObject, writeTextAtomic } from '../../common/atomic-files.ts';
import { isFiniteNumber, isRecord, serialize } from '../../common/records.ts';

/** The folder in the harness's home for what was taken away from macOS, and how often. */
export type QuarantineFolder = ReturnType<typeof openQuarantineFolder>;

export function openQuarantineFolder(ravkHome: string, now: () => Date) {
  const folder = join(ravkHome, 'recovery');
  const ledger = join(folder, 'launch-agent-ledger.json');
  /** A label can be any word, also one that every object knows. */
  const readLedger = () => new Map(Object.entries(readJsonObject(ledger) ?? {}));

  async function copyTo(kind: string, path: string): Promise<string> {
    const place = join(folder, kind, now().toISOString().replace(/[:.]/g, '-'));
    await mkdir(place, { recursive: true });
    const copy = join(place, basename(path));
    await copyFile(path, copy);
    return copy;
  }

  function repairsOf(label: string): number {
    const entry = readLedger().get(label);
    return isRecord(entry) && isFiniteNumber(entry.repairs) ? entry.repairs : 0;
  }

  return Object.freeze({
    repairsOf,
    /** Answers how many there were with this one. */
    async countRepair(label: string): Promise<number> {
      const repairs = repairsOf(label) + 1;
      const entries = readLedger().set(label, { repairs, lastRepairAt: now().toISOString() });
      await mkdir(folder, { recursive: true });
      writeTextAtomic(ledger, serialize(Object.fromEntries(entries)));
      return repairs;
    },

    /** Both answer where the file now lies. */
    backUp: (path: string) => copyTo('repaired-components', path),
    /** The home may lie on another disk, to which no file can be renamed. */
    async quarantine(path: string): Promise<string> {
      const copy = await copyTo('quarantined-components', path);
      await rm(path);
      return copy;
    },
  });
}
