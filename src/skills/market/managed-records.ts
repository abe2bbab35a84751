import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFileDurably } from '../../common/atomic-files.ts';
import { readIfPresent } from '../../common/files.ts';
import { isRecord, isText, parseJson, serialize } from '../../common/records.ts';
import type { ManagedSkillRecord } from './records.ts';

/** Keys are skill ids. Unknown fields of an entry are kept. */
export type ManagedSkillRecords = ReadonlyMap<string, ManagedSkillRecord>;

/** Rejects if any entry is invalid, because the next write would lose it. */
export async function readRecords(path: string): Promise<ManagedSkillRecords> {
  const text = await readIfPresent(path);
  if (text === undefined) return new Map();
  const json = parseJson(text);
  if (!json) throw new Error('Plivex managed Skill records are invalid JSON.');
  if (!isRecord(json.value)) {
    throw new Error('Plivex managed Skill records have an invalid shape.');
  }
  return new Map(
    Object.entries(json.value).map(([skillId, record]) => {
      if (isManagedSkillRecord(record) && record.skillId === skillId) return [skillId, record];
      throw new Error('Plivex managed Skill records have an invalid entry.');
    }),
  );
}

/** Settles when the data is on the disk, because a partial file would block all market skills. */
export async function writeRecords(path: string, records: ManagedSkillRecords): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFileDurably(path, serialize(Object.fromEntries(records)));
}

function isManagedSkillRecord(value: unknown): value is ManagedSkillRecord {
  if (!isRecord(value)) return false;
  const { skillId, displayName, contentHash, managedDirectory, installedAt } = value;
  return [skillId, displayName, contentHash, managedDirectory, installedAt].every(isText);
}
