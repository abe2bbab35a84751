import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageChannel } from '../common/page-channel.ts';
import { createMyFilesBridge, createTeamSpaceBridge } from './page.ts';

/** The channel to a process that answers nothing; dropped files lie where their names say. */
function connect() {
  const asked: unknown[] = [];
  const channel = {
    async request({ channel }: { readonly channel: string }, ...values: readonly unknown[]) {
      asked.push([channel, ...values]);
    },
    subscribe: () => () => {},
    async pathOf({ name }: File) {
      if (name === 'refused') throw new Error('No such file');
      return name;
    },
  } as unknown as PageChannel;
  return { asked, myFiles: createMyFilesBridge(channel), team: createTeamSpaceBridge(channel) };
}

test('a page may leave out the root, but never moves a file there by that', async () => {
  const { asked, myFiles, team } = connect();
  const incomplete = myFiles as unknown as Record<
    'createFolder' | 'move',
    (...values: unknown[]) => unknown
  >;
  await incomplete.createFolder(undefined, 'Papers');
  await incomplete.move('a');
  await myFiles.read('a', 4096);
  await myFiles.uploadLocal(new Set(['/a']));
  await team.chooseUpload('a', 'update', 'b');
  assert.deepEqual(asked, [
    ['library:my-files:create-folder', null, 'Papers'],
    ['library:my-files:move', 'a'],
    ['library:my-files:read', 'a', 4096, 'whole', 0],
    ['library:my-files:upload-local', ['/a'], null],
    ['library:team-space:choose-upload', 'a', 'update', 'b'],
  ]);
});

test('dropped files are sent by where they lie, and those that lie nowhere are not', async () => {
  const { asked, team } = connect();
  const file = (name: string) => new File([], name);
  assert.deepEqual(await team.uploadDropped([file(''), file('refused')]), { queued: 0 });
  assert.deepEqual(asked, []);
  await team.uploadDropped([file(''), file('/b'), file('/a')], 'f');
  assert.deepEqual(asked, [['library:team-space:upload-dropped', ['/b', '/a'], 'f']]);
});
