import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../common/atomic-files.ts';
import { errorCode } from '../common/errors.ts';
import { isSecureAddress } from '../common/page-address.ts';
import { isFiniteNumber, isRecord, isText, parseJson } from '../common/records.ts';
import { sha256Of } from '../common/sha256.ts';

/** A server that somebody has added by hand. */
export interface PersonalConnector {
  readonly name: string;
  readonly mcpUrl: string;
  readonly requestTimeoutMs: number;
}

export interface StoredPersonalConnector extends PersonalConnector {
  readonly id: string;
}

/** Throws what the person has to change, and the file's errors as they are. */
export interface PersonalConnectorStore {
  /** Oldest first. Throws when any is damaged; then nothing replaces the file. */
  list(ownerKey: string): readonly StoredPersonalConnector[];
  /** Takes what the page sends. */
  add(ownerKey: string, input: unknown): StoredPersonalConnector;
  remove(ownerKey: string, id: string): void;
}

/** No id of the workspace's catalog may begin like this. */
export const PERSONAL_ID_PREFIX = 'personal_';
const ID = new RegExp(`^${PERSONAL_ID_PREFIX}[a-f0-9]{32}$`);
const LONGEST_URL = 2048;
const DAMAGED = 'Personal connector configuration is damaged.';

export function createPersonalConnectorStore(userData: string): PersonalConnectorStore {
  const folder = join(userData, 'personal-connectors');
  const fileOf = (ownerKey: string) => join(folder, `${sha256Of(ownerKey)}.json`);

  function list(ownerKey: string): readonly StoredPersonalConnector[] {
    const rows = readRows(fileOf(ownerKey));
    if (!Array.isArray(rows)) throw new Error(DAMAGED);
    return rows.map(parseRow);
  }

  function write(ownerKey: string, rows: readonly StoredPersonalConnector[]): void {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeJsonAtomic(fileOf(ownerKey), rows);
  }

  return Object.freeze<PersonalConnectorStore>({
    list,
    add(ownerKey, input) {
      const connector = parsePersonalConnector(input);
      const rows = list(ownerKey);
      const name = connector.name.toLocaleLowerCase();
      if (rows.some((row) => row.name.toLocaleLowerCase() === name)) {
        throw new Error('This personal name is already registered.');
      }
      if (rows.some(({ mcpUrl }) => mcpUrl === connector.mcpUrl)) {
        throw new Error('This personal endpoint is already registered.');
      }
      const id = `${PERSONAL_ID_PREFIX}${randomUUID().replaceAll('-', '')}`;
      const row: StoredPersonalConnector = { id, ...connector };
      write(ownerKey, [...rows, row]);
      return row;
    },
    remove(ownerKey, id) {
      write(
        ownerKey,
        list(ownerKey).filter((row) => row.id !== id),
      );
    },
  });
}

/** Nothing for text that is not JSON. */
function readRows(path: string): unknown {
  try {
    return parseJson(readFileSync(path, 'utf8'))?.value;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

function parseRow(row: unknown): StoredPersonalConnector {
  if (!isRecord(row) || !isText(row.id) || !ID.test(row.id)) throw new Error(DAMAGED);
  const { id, name, mcpUrl: url, requestTimeoutMs } = row;
  const timeoutSeconds = isFiniteNumber(requestTimeoutMs) ? requestTimeoutMs / 1000 : undefined;
  return { id, ...parsePersonalConnector({ name, url, timeoutSeconds }) };
}

/** Throws what the person has to change. */
export function parsePersonalConnector(input: unknown): PersonalConnector {
  if (!isRecord(input)) throw new Error('Invalid personal connector.');
  const { timeoutSeconds } = input;
  const name = isText(input.name) ? input.name.trim() : '';
  if (name.length < 1 || name.length > 100) {
    throw new Error('Name must contain 1–100 characters.');
  }
  const url =
    isText(input.url) && input.url.length <= LONGEST_URL ? URL.parse(input.url.trim()) : null;
  // What is stored is read by the same rules, and other scripts grow when they are written out.
  if (!url || url.href.length > LONGEST_URL) throw new Error('Invalid MCP URL.');
  const hasExtras = url.username || url.password || url.search || url.hash;
  if (!isSecureAddress(url.href) || hasExtras) {
    throw new Error('Use HTTPS (HTTP only on loopback), without credentials, query or fragment.');
  }
  if (!isWholeNumber(timeoutSeconds) || timeoutSeconds < 1 || timeoutSeconds > 600) {
    throw new Error('Timeout must be 1–600 seconds.');
  }
  return { name, mcpUrl: url.href, requestTimeoutMs: timeoutSeconds * 1000 };
}

function isWholeNumber(value: unknown): value is number {
  return Number.isInteger(value);
}
