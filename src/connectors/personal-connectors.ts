import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../common/atomic-files.ts';
import { errorCode } from '../common/errors.ts';
import { isSecureAddress } from '../common/page-address.ts';
import { isFiniteNumber, isRecord, isText, parseJson } from '../common/records.ts';
import { sha256Of } from '../common/sha256.ts';

/** An MCP server that the user has added. */
export interface PersonalConnector {
  readonly name: string;
  readonly mcpUrl: string;
  readonly requestTimeoutMs: number;
}

export interface StoredPersonalConnector extends PersonalConnector {
  readonly id: string;
}

/** Stores the servers that users have added. Throws errors for the user, and file errors. */
export interface PersonalConnectorStore {
  /** Returns the oldest first. Throws if an entry is damaged, so that nothing overwrites it. */
  list(ownerKey: string): readonly StoredPersonalConnector[];
  /** Adds a connector after validating the input from the page. */
  add(ownerKey: string, input: unknown): StoredPersonalConnector;
  remove(ownerKey: string, id: string): void;
}

/** Prefix of the ids. The workspace's catalog must not use it. */
export const PERSONAL_ID_PREFIX = 'personal_';
const ID = new RegExp(`^${PERSONAL_ID_PREFIX}[a-f0-9]{32}$`);
const MAX_URL_LENGTH = 2048;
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

/** Returns undefined if the file is not JSON. */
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

/** Validates the input. Throws an error that tells the user what to change. */
export function parsePersonalConnector(input: unknown): PersonalConnector {
  if (!isRecord(input)) throw new Error('Invalid personal connector.');
  const { timeoutSeconds } = input;
  const name = isText(input.name) ? input.name.trim() : '';
  if (name.length < 1 || name.length > 100) {
    throw new Error('Name must contain 1–100 characters.');
  }
  const url =
    isText(input.url) && input.url.length <= MAX_URL_LENGTH ? URL.parse(input.url.trim()) : null;
  // The normalized URL is validated again when the file is read, and encoding can make it longer.
  if (!url || url.href.length > MAX_URL_LENGTH) throw new Error('Invalid MCP URL.');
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
