import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageChannel } from '../common/page-channel.ts';
import { createMyFilesBridge, createTeamSpaceBridge } from './page.ts';

/** A channel that records requests. The path of a dropped file is its name. */
function connect() {
  const requests: unknown[] = [];
  const channel = {
    async request({ channel }: { readonly channel: string }, ...values: readonly unknown[]) {
      requests.push([channel, ...values]);
    },
    subscribe: () => () => {},
    async pathOf({ name }: File) {
      if (name === 'refused') throw new Error('No such file');
      return name;
    },
  } as unknown as PageChannel;
  return { requests, myFiles: createMyFilesBridge(channel), team: createTeamSpaceBridge(channel) };
}

test('a missing parent folder means the root, except for moving a file', async () => {
  const { requests, myFiles, team } = connect();
  const incomplete = myFiles as unknown as Record<
    'createFolder' | 'move',
    (...values: unknown[]) => unknown
  >;
  await incomplete.createFolder(undefined, 'Papers');
  await incomplete.move('a');
  await myFiles.read('a', 4096);
  await myFiles.uploadLocal(new Set(['/a']));
  await team.chooseUpload('a', 'update', 'b');
  assert.deepEqual(requests, [
    ['library:my-files:create-folder', null, 'Papers'],
    ['library:my-files:move', 'a'],
    ['library:my-files:read', 'a', 4096, 'whole', 0],
    ['library:my-files:upload-local', ['/a'], null],
    ['library:team-space:choose-upload', 'a', 'update', 'b'],
  ]);
});

test('sends the paths of dropped files, and leaves out files without a path', async () => {
  const { requests, team } = connect();
  const file = (name: string) => new File([], name);
  assert.deepEqual(await team.uploadDropped([file(''), file('refused')]), { queued: 0 });
  assert.deepEqual(requests, []);
  await team.uploadDropped([file(''), file('/b'), file('/a')], 'f');
  assert.deepEqual(requests, [['library:team-space:upload-dropped', ['/b', '/a'], 'f']]);
});
