import { errorClassOf } from '../../../common/errors.ts';
import { readForChange } from '../../../common/files.ts';
import { isFiniteNumber, isRecord } from '../../../common/records.ts';

export type Fields = Readonly<Record<string, unknown>>;

/** The records of a table by id. A `Map`, because others choose the ids. */
export type Table = ReadonlyMap<string, unknown>;

/** Format of the harness's stores: one JSON file with a header and tables. */
export interface HarnessStorageDocument extends Fields {
  readonly unit: { readonly name: string; readonly version: number };
  readonly tables: Fields;
}

export type MigrationStage = 'read' | 'plan' | 'write-desktop' | 'write-schedule' | 'unknown';

/** The reason why a store cannot be migrated. Caught inside the migration. */
export class MigrationError extends Error {
  override readonly name = 'MigrationError';
  readonly stage: MigrationStage;

  constructor(stage: MigrationStage, message: string) {
    super(message);
    this.stage = stage;
  }
}

/** Returns the object in the store's file, or undefined if there is no file. */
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

/** Returns an empty table if the store has none of this name. */
export function tableOf({ unit, tables }: HarnessStorageDocument, table: string): Table {
  const records = Object.hasOwn(tables, table) ? tables[table] : {};
  if (isRecord(records)) return new Map(Object.entries(records));
  throw new MigrationError('plan', `${unit.name}: table '${table}' is not an object`);
}
