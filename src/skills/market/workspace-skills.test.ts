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
    source: 'workspace',
    ...{ id: 'ws:a', name: 'A', description: '', instructions: '' },
    ...{ connectorIds: [], connectorNames: {}, skillNames, skills, materials: [] },
    ...{ createdAt: 0, updatedAt: 0 },
  };
  const cache = { userId: 'u', slug: 's', fetchedAt: 0, assistants: [assistant] };
  return { kind: 'present', cache: { version: 1, ...cache } };
}

function createInstaller(read: WorkspaceAssistantsRead, records: () => Promise<unknown>) {
  const asked: string[] = [];
  const installed: (readonly string[])[] = [];
  const lines: string[] = [];
  const installer = createWorkspaceSkillInstaller({
    client: {
      async detail(skillId) {
        asked.push(skillId);
        if (skillId === 'id-gone') return { kind: 'not-found' };
        const texts = { name: skillId, description: '', category: 'x', contentHash: 'h' };
        const counts = { capabilities: [], byteSize: 0, fileCount: 0, updatedAt: 'x' };
        return { kind: 'ok', value: { item: { skillId, ...texts, ...counts }, files: [] } };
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
  return { ensure: installer.ensure, asked, installed, lines };
}

test('an assistant gets the skills that are missing, once', async () => {
  const { ensure, asked, installed, lines } = createInstaller(assistantWith(names), async () => [
    { skillId: 'id-old', contentHash: 'older', managedDirectory: import.meta.dirname },
  ]);
  const [answer, second] = await Promise.all([ensure('ws:a'), ensure('ws:a')]);
  assert(answer.kind === 'ok');
  assert.deepEqual(second, answer);
  assert.deepEqual(
    answer.value.skills.map(({ outcome }) => outcome),
    ['local-override', 'present', 'installed', 'failed'],
  );
  assert.deepEqual(asked, ['id-missing', 'id-gone']);
  assert.deepEqual(installed, [['missing'], ['missing']]);
  assert.equal(
    lines[0],
    '[workspace-assistants] skill install failed: assistant=ws:a skillId=id-gone reason=not-found',
  );
});

test('an assistant gets a skill again whose folder somebody has deleted', async () => {
  const record = { skillId: 'id-old', managedDirectory: `${import.meta.dirname}/deleted` };
  const { ensure, installed } = createInstaller(assistantWith(['old']), async () => [record]);
  await ensure('ws:a');
  assert.deepEqual(installed, [['old']]);
});

test('says why nobody can tell what an assistant needs', async () => {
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
