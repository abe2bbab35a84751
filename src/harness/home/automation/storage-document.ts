import { errorClassOf } from '../../../common/errors.ts';
import { readForChange } from '../../../common/files.ts';
import { isFiniteNumber, isRecord } from '../../../common/records.ts';

export type Fields = Readonly<Record<string, unknown>>;

/** A table's records by their ids, which others chose. */
export type Table = ReadonlyMap<string, unknown>;

/** How the harness keeps a store: one JSON file with a header and tables. */
export interface HarnessStorageDocument extends Fields {
  readonly unit: { readonly name: string; readonly version: number };
  readonly tables: Fields;
}

export type MigrationStage = 'read' | 'plan' | 'write-desktop' | 'write-schedule' | 'unknown';

/** Why a store cannot be migrated. It never leaves the migration. */
export class MigrationError extends Error {
  override readonly name = 'MigrationError';
  readonly stage: MigrationStage;

  constructor(stage: MigrationStage, message: string) {
    super(message);
    this.stage = stage;
  }
}

/** The object in the store's file; nothing without a file. */
export async function readDocument(path: string, name: string): Promise<Fields | undefined> {
  const text = await readForChange(path).catch((error) => {
    throw new MigrationError('read', `${name}: ${errorClassOf(error)}`);
  });
  if (text === undefined) return undefined;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new MigrationError('read', `${name}: not valid JSON`);
  }
  if (!isRecord(value)) throw new MigrationError('read', `${name}: not a JSON object`);
  return value;
}

export function parseDocument(value: Fields, name: string): HarnessStorageDocument {
  const { unit, tables } = value;
  if (!isRecord(unit) || unit.name !== name || !isFiniteNumber(unit.version)) {
    throw new MigrationError('plan', `${name}: missing or foreign unit header`);
  }
  if (!isRecord(tables)) throw new MigrationError('plan', `${name}: tables is not an object`);
  return { ...value, unit: { name, version: unit.version }, tables };
}

/** Empty when the store has no such table. */
export function tableOf({ unit, tables }: HarnessStorageDocument, table: string): Table {
  const records = Object.hasOwn(tables, table) ? tables[table] : {};
  if (isRecord(records)) return new Map(Object.entries(records));
  throw new MigrationError('plan', `${unit.name}: table '${table}' is not an object`);
}
