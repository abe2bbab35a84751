import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { sha256Of } from '../../common/sha256.ts';
import type { DirectUploadResult } from '../contracts.ts';
import type { MyFileNode, UploadFailure } from '../records.ts';
import { createMyFilesAi } from './my-files-ai.ts';

/** Starts the agent's file actions for a test, with an empty file space and an empty workspace. */
export function startTestAgent(t: TestContext) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-agent-')));
  t.after(() => rmSync(folder, { recursive: true }));
  const workspace = join(folder, 'work');
  mkdirSync(workspace);
  mkdirSync(join(folder, 'copies'));

  const nodes = new Map<string, MyFileNode>();
  const contents = new Map<string, Uint8Array>();
  const uploads: string[] = [];
  const calls: ('list' | 'refresh copies')[] = [];
  let scope: string | undefined = 'first';
  let isOffline = false;
  let nextUpload: (() => UploadFailure | undefined) | undefined;
  let isAltered = false;

  function put(name: string, content: string | Uint8Array, place: Partial<MyFileNode> = {}) {
    const bytes = Buffer.from(content);
    const node: MyFileNode = {
      id: name,
      kind: 'file',
      parentId: null,
      name,
      byteSize: bytes.length,
      mimeType: null,
      sha256: sha256Of(bytes),
      createdAt: '',
      updatedAt: '',
      ...place,
    };
    nodes.set(node.id, node);
    contents.set(node.id, bytes);
    return node;
  }

  const ai = createMyFilesAi({
    service: {
      async list() {
        calls.push('list');
        if (isOffline) return { kind: 'offline', listing: null, savedAt: null };
        const usage = { usedBytes: 0, quotaBytes: 0, maxFileBytes: 0 };
        return { kind: 'live', listing: { nodes: [...nodes.values()], usage } };
      },
      acceptFile() {},
    },
    cache: {
      async ensure({ id, byteSize: size }) {
        const path = join(folder, 'copies', sha256Of(id));
        writeFileSync(path, contents.get(id) ?? '');
        return { kind: 'ok', path, size, hit: false };
      },
    },
    fetch: {
      async read(id, maxBytes) {
        const bytes = Buffer.from(contents.get(id) ?? '');
        if (isAltered) bytes.fill('x');
        const size = bytes.length;
        if (size > maxBytes) return { kind: 'too-large', size, maxBytes };
        return { kind: 'ok', name: id, size, bytes, truncated: false };
      },
    },
    uploads: {
      async uploadBytes(
        bytes,
        parentId,
        { name, namePolicy, replace },
      ): Promise<DirectUploadResult> {
        uploads.push(name);
        const failure = nextUpload?.();
        nextUpload = undefined;
        if (failure) return { kind: 'failed', failure };
        const existing = [...nodes.values()].find(({ sha256 }) => sha256 === sha256Of(bytes));
        if (existing) return { kind: 'skipped', existing };
        const isNew = namePolicy === 'new' && nodes.has(name);
        const node = put(isNew ? `${name} 2` : name, bytes, {
          parentId,
          ...(replace && { id: replace.id }),
        });
        return { kind: 'uploaded', node };
      },
    },
    scope: () => scope,
    userData: folder,
    async refreshCopies() {
      calls.push('refresh copies');
      return true;
    },
    log() {},
  });
  const { signal } = new AbortController();

  return {
    put,
    workspace,
    folder,
    /** Names of all uploads, including failed ones. */
    uploads,
    calls,
    remove: (id: string) => void nodes.delete(id),
    text: (id: string) => String(contents.get(id)),
    ask: async (action: string, fields: object = {}) =>
      ai.execute({ action, scope, ...fields }, signal),
    execute: ai.execute,
    goOffline() {
      isOffline = true;
    },
    signIn(next: string | undefined) {
      scope = next;
    },
    /** Makes all files return other content from now on. */
    alterContents() {
      isAltered = true;
    },
    /** Calls the function during the next upload, which fails if it returns a failure. */
    duringUpload(happens: () => UploadFailure | undefined) {
      nextUpload = happens;
    },
  };
}
