import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkspaceAssistantsRead } from '../assistants/cache-file.ts';
import type { WorkspaceAssistant } from '../assistants/records.ts';
import type { ManagedSkillRecord } from './records.ts';
import { createWorkspaceSkillInstaller } from './workspace-skills.ts';

const names = ['own', 'old', 'missing', 'gone'];

function assistantWith(skillNames: readonly string[]): WorkspaceAssistantsRead {
  const skills = skillNames.map((name) => ({ marketId: `id-${name}`, name }));
  const assistant: WorkspaceAssistant = {
    id: 'ws:a',
    source: 'workspace',
    name: 'A',
    description: '',
    instructions: '',
    connectorIds: [],
    connectorNames: {},
    skillNames,
    skills,
    materials: [],
    createdAt: 0,
    updatedAt: 0,
  };
  return {
    kind: 'present',
    cache: {
      version: 1,
      userId: 'u',
      slug: 's',
      fetchedAt: 0,
      assistants: [assistant],
    },
  };
}

function createInstaller(read: WorkspaceAssistantsRead, records: () => Promise<unknown>) {
  const requests: string[] = [];
  const installed: (readonly string[])[] = [];
  const lines: string[] = [];
  const installer = createWorkspaceSkillInstaller({
    client: {
      async detail(skillId) {
        requests.push(skillId);
        if (skillId === 'id-gone') return { kind: 'not-found' };
        const item = {
          skillId,
          name: skillId,
          description: '',
          category: 'x',
          capabilities: [],
          contentHash: 'h',
          byteSize: 0,
          fileCount: 0,
          updatedAt: 'x',
        };
        return { kind: 'ok', value: { item, files: [] } };
      },
      downloadBundle: async () => ({ kind: 'ok', value: new Uint8Array() }),
    },
    store: {
      list: async () => (await records()) as readonly ManagedSkillRecord[],
      install: async ({ skillId }) => ({ skillId }) as ManagedSkillRecord,
    },
    readAssistants: async () => read,
    ownSkillNames: async () => new Set(['own']),
    onInstalled: (skills) => installed.push(skills),
    log: (line) => lines.push(line),
  });
  return { ensure: installer.ensure, requests, installed, lines };
}

test('installs the missing skills of an assistant once', async () => {
  const { ensure, requests, installed, lines } = createInstaller(assistantWith(names), async () => [
    { skillId: 'id-old', contentHash: 'older', managedDirectory: import.meta.dirname },
  ]);
  const [result, second] = await Promise.all([ensure('ws:a'), ensure('ws:a')]);
  assert(result.kind === 'ok');
  assert.deepEqual(second, result);
  assert.deepEqual(
    result.value.skills.map(({ outcome }) => outcome),
    ['local-override', 'present', 'installed', 'failed'],
  );
  assert.deepEqual(requests, ['id-missing', 'id-gone']);
  assert.deepEqual(installed, [['missing'], ['missing']]);
  assert.equal(
    lines[0],
    '[workspace-assistants] skill install failed: assistant=ws:a skillId=id-gone reason=not-found',
  );
});

test('installs a skill again if its folder was deleted', async () => {
  const record = { skillId: 'id-old', managedDirectory: `${import.meta.dirname}/deleted` };
  const { ensure, installed } = createInstaller(assistantWith(['old']), async () => [record]);
  await ensure('ws:a');
  assert.deepEqual(installed, [['old']]);
});

test('tells why the skills of an assistant are not known', async () => {
  const broken = () => Promise.reject(new Error('no records'));
  for (const [read, assistantId, kind] of [
    [{ kind: 'unreadable', message: 'x' }, 'ws:a', 'unknown'],
    [{ kind: 'absent' }, 'ws:a', 'not-found'],
    [assistantWith(names), 'ws:b', 'not-found'],
    [assistantWith(names), 'ws:a', 'local-failed'],
  ] as const) {
    assert.deepEqual(await createInstaller(read, broken).ensure(assistantId), { kind });
  }
});
