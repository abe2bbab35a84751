import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import { isRecord, isText, parseJson, parseJsonObject } from '../../common/records.ts';
import type { SecretStore } from '../../platform/index.ts';
import {
  isSourceId,
  parseWorkflowSourceWrite,
  type WorkflowSource,
  type WorkflowSourceWrite,
} from './workflow-source.ts';

/** The system keychain, without the operation that asks the user to unlock it. */
export type Cipher = Omit<SecretStore, 'unlock'>;

/** An error that the harness gets as a code with an HTTP status. */
export class SourceRpcError extends Error {
  override readonly name = 'SourceRpcError';
  readonly code: string;
  readonly status: number;

  constructor(code: string, status: number) {
    super(code);
    this.code = code;
    this.status = status;
  }
}

/**
 * The sources of one user in one workspace. All operations are synchronous, so that nothing can
 * change the file between reading and writing. They throw a `SourceRpcError` if they fail.
 */
export interface WorkflowSources {
  list(): readonly WorkflowSource[];
  read(id: string): WorkflowSource;
  write(source: WorkflowSourceWrite): WorkflowSource;
  delete(id: string): void;
}

const MAX_SOURCES = 20;

/**
 * Encrypted sources by owner and source id. Each is JSON, encrypted with the system keychain, in
 * Base64.
 */
type Container = Map<string, Map<string, string>>;

export interface WorkflowSourceStoreOptions {
  /** The folder for all data of the app. */
  readonly userData: string;
  readonly cipher: Cipher;
  /** Called with each password that is read or written, so that no log contains it. */
  readonly hideSecret: (password: string) => void;
}

/** Reads the file, which contains the sources of all users who have signed in on this computer. */
export function openWorkflowSources(
  { userData, cipher, hideSecret }: WorkflowSourceStoreOptions,
  owner: string,
): WorkflowSources {
  const path = join(userData, 'workflow-source-credentials.json');
  const container = readContainer(path);
  const sources = container.get(owner) ?? new Map<string, string>();

  function save(): void {
    container.set(owner, sources);
    const owners = Array.from(container, ([name, sourcesOfOwner]) => [
      name,
      Object.fromEntries(sourcesOfOwner),
    ]);
    mkdirSync(userData, { recursive: true });
    writeJsonAtomic(path, Object.fromEntries(owners));
  }

  function read(id: string): WorkflowSource {
    const stored = sources.get(id);
    if (stored === undefined) throw new SourceRpcError('source_not_configured', 404);
    const source = decipher(stored, cipher);
    if (!source) throw new SourceRpcError('credential_unavailable', 503);
    hideSecret(source.password);
    return source;
  }

  return {
    list: () => Array.from(sources.keys(), read),
    read,
    write(changed) {
      const { id } = changed;
      const exists = sources.has(id);
      if (!exists && changed.password === undefined)
        throw new SourceRpcError('invalid_request', 400);
      const source = { ...changed, password: changed.password ?? read(id).password };
      hideSecret(source.password);
      if (!exists && sources.size >= MAX_SOURCES) throw new SourceRpcError('source_limit', 409);
      if (!cipher.isEncryptionAvailable()) throw new SourceRpcError('encryption_unavailable', 503);
      const bytes = cipher.encryptString(JSON.stringify(source));
      sources.set(id, Buffer.from(bytes).toString('base64'));
      save();
      return source;
    },
    delete(id) {
      sources.delete(id);
      save();
    },
  };
}

function decipher(stored: string, cipher: Cipher): WorkflowSource | undefined {
  try {
    const text = cipher.decryptString(Buffer.from(stored, 'base64'));
    const source = parseWorkflowSourceWrite(parseJson(text)?.value);
    return source?.password === undefined ? undefined : { ...source, password: source.password };
  } catch {
    return undefined;
  }
}

function readContainer(path: string): Container {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return new Map();
    throw new SourceRpcError('credential_store_unreadable', 503);
  }
  const container = parseContainer(parseJsonObject(text));
  // Not treated as empty, because the next write would then delete all stored sources.
  if (!container) throw new SourceRpcError('credential_store_unreadable', 503);
  return container;
}

function parseContainer(value: unknown): Container | undefined {
  if (!isRecord(value)) return undefined;
  const container: Container = new Map();
  for (const [owner, sourcesOfOwner] of Object.entries(value)) {
    if (!isRecord(sourcesOfOwner)) return undefined;
    const sources = new Map<string, string>();
    for (const [id, stored] of Object.entries(sourcesOfOwner)) {
      if (!isSourceId(id) || !isText(stored)) return undefined;
      sources.set(id, stored);
    }
    container.set(owner, sources);
  }
  return container;
}
