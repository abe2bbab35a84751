import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { SIGNED_IN } from '../../account/test-session.ts';
import { writeAssistant } from './assistant-stage.ts';
import { createUploadLinks } from './links.ts';
import type { AssistantDetail, AssistantsWriteClient } from './write-client.ts';

const MEI = { id: 'mei', name: 'Mei' };
const OFFLINE = { kind: 'offline' } as const;

/** Creates a workspace whose responses can be lost, and a function that uploads an assistant to it. */
function start(t: TestContext) {
  const links = createUploadLinks(folderWith(t, {}), () => {});
  const assistants = new Map<string, AssistantDetail>();
  const network = { losesWrites: false, losesReads: false };
  const user = { hasLeft: false, leavesAfterList: false };
  let version = 0;

  const client: AssistantsWriteClient = {
    async list() {
      user.hasLeft = user.leavesAfterList;
      return { kind: 'ok', assistants: [...assistants.values()] };
    },
    async read(id) {
      if (network.losesReads) return OFFLINE;
      // The other workspace does not have this assistant.
      const assistant = user.hasLeft ? undefined : assistants.get(id);
      return assistant ? { kind: 'ok', assistant } : { kind: 'gone' };
    },
    async write(
      fields,
      { id, expectedUpdatedAt } = { id: `new ${version}`, expectedUpdatedAt: null },
    ) {
      const present = assistants.get(id)?.contentUpdatedAt;
      if (present && expectedUpdatedAt !== present) {
        const conflict = { changedFields: [], updatedBy: MEI, updatedAt: present };
        return { kind: 'assistant-changed', conflict };
      }
      version += 1;
      const contentUpdatedAt = `v${version}`;
      const by = { contentUpdatedBy: MEI, lastUploadedBy: MEI };
      assistants.set(id, { ...fields, ...by, id, contentUpdatedAt });
      return network.losesWrites ? OFFLINE : { kind: 'ok', id, contentUpdatedAt };
    },
  };

  /** Returns the reason why the upload has failed, if it has. `nodes` are the ids of its materials. */
  async function upload(description: string, nodes = {}): Promise<string | undefined> {
    const record = {
      id: 'mine',
      name: 'Quotes',
      description,
      instructions: '',
      connectorIds: [],
      skillNames: [],
      materials: [],
    };
    const written = await writeAssistant(
      {
        client,
        links,
        session: { getState: () => ({ ...SIGNED_IN, user: MEI }) },
        market: { detail: async () => ({ kind: 'not-found' }) },
      },
      {
        plan: {
          assistantId: 'mine',
          assistantName: 'Quotes',
          workspace: 'juniper',
          items: [],
          blocked: false,
          totals: { fileCount: 0, byteSize: 0 },
          digest: '',
        },
        record,
        link: await links.get('juniper', 'mine'),
        request: {
          assistantId: 'mine',
          digest: '',
          force: false,
          recreate: false,
          skillCategories: new Map(),
        },
        reportProgress() {},
        isStillSignedIn: () => !user.hasLeft,
      },
      { skills: [], materials: [], nodes: new Map(Object.entries(nodes)) },
    );
    return 'reason' in written ? written.reason : undefined;
  }
  return { upload, network, user, assistants, links };
}

test('forgets a removed material only when the server has confirmed that', async (t) => {
  const { upload, network, links } = start(t);
  const materials = async () => Object.fromEntries(await links.materials('juniper', 'mine'));
  await upload('both', { prices: 'f1', terms: 'f2' });
  network.losesWrites = true;
  network.losesReads = true;
  assert.equal(await upload('without prices', { terms: 'f2' }), 'offline');
  assert.deepEqual(await materials(), { prices: 'f1', terms: 'f2' });
  Object.assign(network, { losesWrites: false, losesReads: false });
  assert.equal(await upload('without prices', { terms: 'f2' }), undefined);
  assert.deepEqual(await materials(), { terms: 'f2' });
});

test('never asks the user about their own versions, however many responses are lost', async (t) => {
  const { upload, network, assistants } = start(t);
  assert.equal(await upload('one'), undefined);
  network.losesWrites = true;
  assert.equal(await upload('two'), 'offline');
  network.losesReads = true;
  assert.equal(await upload('three'), 'offline');
  Object.assign(network, { losesWrites: false, losesReads: false });
  assert.equal(await upload('four'), undefined);
  assert.deepEqual(
    [...assistants.values()].map(({ description }) => description),
    ['four'],
  );
});

test('still finds a lost assistant if the user was in another workspace meanwhile', async (t) => {
  const { upload, network, user, assistants } = start(t);
  network.losesWrites = true;
  assert.equal(await upload('one'), 'offline');
  network.losesWrites = false;
  user.leavesAfterList = true;
  assert.equal(await upload('two'), 'signed-out');
  Object.assign(user, { hasLeft: false, leavesAfterList: false });
  assert.equal(await upload('two'), undefined);
  assert.equal(assistants.size, 1);
});
