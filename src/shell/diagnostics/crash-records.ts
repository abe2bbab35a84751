import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOrMessageOf } from '../../common/errors.ts';
import { isText, parseJsonObject, serialize } from '../../common/records.ts';
import { isCrashReportFileName } from '../crash/crash-report.ts';
import { newestEntries, newestFirst } from './newest-entries.ts';

/** Text of a crash record, or the reason why it is missing in the archive. */
export type CrashRecord = { readonly name: string } & SmallFile;

type SmallFile =
  | { readonly status: 'ok'; readonly text: string }
  | { readonly status: 'too-large' }
  | { readonly status: 'unreadable'; readonly error: string };

export interface CrashRecords {
  readonly status: 'ok' | 'empty' | 'missing' | 'unreadable';
  readonly error?: string;
  /** Number of records in the folder. */
  readonly total: number;
  /** The newest records. */
  readonly entries: readonly CrashRecord[];
}

const MAX_BYTES = 1024 * 1024;
const MAX_RECORDS = 10;

export async function newestCrashReports(folder: string): Promise<CrashRecords> {
  const listing = await newestEntries(folder, isCrashReportFileName);
  if (listing.status !== 'ok') return { ...listing, total: 0, entries: [] };
  const total = listing.entries.length;
  if (total === 0) return { status: 'empty', total, entries: [] };
  const records: { readonly record: CrashRecord; readonly name: string; modifiedAt: number }[] = [];
  for (const { name, modifiedAt } of listing.entries) {
    const file = await readSmallFile(join(folder, name), MAX_BYTES);
    const occurred = file.status === 'ok' ? occurredAt(file.text) : undefined;
    records.push({ record: { name, ...file }, name, modifiedAt: occurred ?? modifiedAt });
  }
  const newest = records.toSorted(newestFirst).slice(0, MAX_RECORDS);
  return { status: 'ok', total, entries: newest.map(({ record }) => record) };
}

/** Redacts only the texts in a record, so that it stays valid JSON. */
export function redactCrashReport(text: string, redact: (text: string) => string): string {
  try {
    return serialize(JSON.parse(text, (_key, value) => (isText(value) ? redact(value) : value)));
  } catch {
    return redact(text);
  }
}

async function readSmallFile(path: string, mostBytes: number): Promise<SmallFile> {
  try {
    const found = await lstat(path);
    if (!found.isFile()) return { status: 'unreadable', error: 'not a file' };
    if (found.size > mostBytes) return { status: 'too-large' };
    return { status: 'ok', text: await readFile(path, 'utf8') };
  } catch (error) {
    return { status: 'unreadable', error: codeOrMessageOf(error) };
  }
}

function occurredAt(text: string): number | undefined {
  const time = parseJsonObject(text)?.occurredAt;
  const moment = isText(time) ? Date.parse(time) : Number.NaN;
  return Number.isNaN(moment) ? undefined : moment;
}
