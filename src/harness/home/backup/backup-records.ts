import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileDurably } from '../../../common/atomic-files.ts';
import { readIfPresent } from '../../../common/files.ts';
import { isRecord, isText, parseJson, serialize } from '../../../common/records.ts';
import type { UnrecreatedLink } from '../copy-tree.ts';

/** File in the home that names the baseline for which nothing is left to do. */
export const MARKER_NAME = '.desktop-pre-upgrade-backup.json';
/** File at the top of a backup. */
const MANIFEST_NAME = '.desktop-backup-manifest.json';
const PROTOCOL = 1;

export interface PreUpgradeBackupMarker {
  readonly baseline: string;
  readonly outcome: 'backed-up' | 'fresh-install';
  readonly backup?: string;
  readonly at: string;
}

export interface BackupManifest {
  readonly baseline: string;
  readonly source: string;
  readonly createdAt: string;
  readonly files: number;
  readonly bytes: number;
  readonly omitted: readonly string[];
  readonly unrecreatedLinks: readonly UnrecreatedLink[];
}

/**
 * Returns the baseline for which the home needs no backup. Rejects if the marker file is damaged.
 */
export async function readSettledBaseline(home: string): Promise<string | undefined> {
  const marker = await readRecord(join(home, MARKER_NAME));
  const counts = marker?.outcome === 'backed-up' || marker?.outcome === 'fresh-install';
  return counts && isText(marker.baseline) ? marker.baseline : undefined;
}

/** Writes the marker durably, because one that a power cut has emptied stops every later launch. */
export async function writeMarker(home: string, marker: PreUpgradeBackupMarker): Promise<void> {
  await mkdir(home, { recursive: true });
  await writeFileDurably(join(home, MARKER_NAME), serialize({ protocol: PROTOCOL, ...marker }));
}

export async function isCompleteBackup(path: string, baseline: string): Promise<boolean> {
  return (await readRecord(join(path, MANIFEST_NAME)))?.baseline === baseline;
}

export async function writeManifest(path: string, manifest: BackupManifest): Promise<void> {
  const text = serialize({ protocol: PROTOCOL, ...manifest });
  await writeFileDurably(join(path, MANIFEST_NAME), text);
}

async function readRecord(path: string): Promise<Record<string, unknown> | undefined> {
  const text = await readIfPresent(path);
  if (text === undefined) return undefined;
  const json = parseJson(text);
  // A damaged file stops every launch until the user moves it away, so the message must name it.
  if (!json) throw new Error(`${path} is damaged; move it to another folder`);
  return isRecord(json.value) && json.value.protocol === PROTOCOL ? json.value : undefined;
}
