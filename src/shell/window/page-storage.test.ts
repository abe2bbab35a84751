import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { PageRequest } from '../../common/page-channel.ts';
import type { DesktopWindow, PageRequestHandler, PageSender } from '../../platform/index.ts';
import type { App } from '../app-services.ts';
import type { Diagnostics } from '../diagnostics/diagnostics.ts';
import { type DesktopStorageAction, desktopRequests } from '../page-api.ts';
import { registerShellRequests } from '../page-requests.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import { createPageRequestRegistry } from './page-senders.ts';
import { DesktopStorageManager } from './page-storage.ts';

const set = (key: string, val: string): DesktopStorageAction => ({ type: 'set', key, val });

/**
 * Creates a store with its own profile folder. Also returns its file and the contexts of its
 * errors.
 */
function createStore(t: TestContext, { content }: { readonly content?: string } = {}) {
  const home = mkdtempSync(join(tmpdir(), 'page-storage-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const profile = join(home, 'profiles', 'web');
  const file = join(profile, 'desktop-storage.json');
  if (content !== undefined) {
    mkdirSync(profile, { recursive: true });
    writeFileSync(file, content);
  }
  const errors: string[] = [];
  const open = () =>
    new DesktopStorageManager(profile, { onError: (_error, context) => errors.push(context) });
  const saved = () => Object.entries(JSON.parse(readFileSync(file, 'utf8')));
  return { home, profile, file, errors, open, saved };
}

test('accepts unusual content of the storage file', (t) => {
  const cases: readonly (readonly [
    content: string,
    entries: unknown,
    errors: readonly string[],
  ])[] = [
    ['', [], []],
    [' \n', [], []],
    ['[1, 2]', [], []],
    [
      '{"a": 1, "b": true, "c": null}',
      [
        ['a', '1'],
        ['b', 'true'],
        ['c', 'null'],
      ],
      [],
    ],
    ['{"a": "1"', [], ['load-from-disk']],
  ];
  for (const [content, entries, expectedErrors] of cases) {
    const { open, errors } = createStore(t, { content });
    assert.deepEqual(open().entries(), entries, content);
    assert.deepEqual(errors, expectedErrors, content);
  }
});

test('treats names such as "__proto__" as ordinary entries', (t) => {
  const { open } = createStore(t);
  const store = open();
  for (const key of ['__proto__', 'length', '7']) store.applyAction(set(key, 'x'));
  store.flushSync();
  assert.deepEqual(
    open()
      .entries()
      .map(([key]) => key)
      .sort(),
    ['7', '__proto__', 'length'],
  );
});

test('saves several changes together, a moment after the first', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { open, file, saved } = createStore(t);
  const store = open();
  const flush = t.mock.method(store, 'flush');
  store.applyAction(set('a', '1'));
  t.mock.timers.tick(199);
  store.applyAction(set('b', '2'));
  assert.equal(existsSync(file), false);
  t.mock.timers.tick(1);
  await flush.mock.calls[0]?.result;
  assert.deepEqual(saved(), [
    ['a', '1'],
    ['b', '2'],
  ]);

  store.applyAction(set('a', '1'));
  t.mock.timers.tick(1000);
  assert.equal(flush.mock.callCount(), 1, 'a value that was there already is no change');
});

test('keeps the result of the latest save when an earlier one finishes after it', async (t) => {
  const { open, profile, saved } = createStore(t);
  const store = open();
  store.applyAction(set('a', 'old'));
  const slow = store.flush();
  store.applyAction(set('a', 'new'));
  store.switchProfile(profile);
  assert.deepEqual(store.entries(), [['a', 'new']]);
  await slow;
  assert.deepEqual(saved(), [['a', 'new']]);
  assert.deepEqual(readdirSync(profile), ['desktop-storage.json']);
});

test('keeps unsaved entries through a launch until they can be written', async (t) => {
  const { open, home, profile, errors, saved } = createStore(t);
  const store = open();
  writeFileSync(join(home, 'profiles'), 'in the way');
  store.applyAction(set('a', '1'));
  await store.flush();
  store.switchProfile(profile);
  assert.deepEqual(store.entries(), [['a', '1']]);
  assert.deepEqual(errors, ['async-flush', 'sync-flush']);
  rmSync(join(home, 'profiles'));
  store.flushSync();
  assert.deepEqual(saved(), [['a', '1']]);
});

test('retries a failed save by itself, with growing pauses', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { open, home, errors, saved } = createStore(t);
  const store = open();
  const flush = t.mock.method(store, 'flush');
  const pass = async (milliseconds: number) => {
    t.mock.timers.tick(milliseconds);
    await flush.mock.calls.at(-1)?.result;
    return errors.length;
  };
  writeFileSync(join(home, 'profiles'), 'in the way');
  store.applyAction(set('a', '1'));
  const failures = [await pass(200), await pass(999), await pass(1), await pass(1999)];
  assert.deepEqual(failures, [1, 1, 2, 2]);
  rmSync(join(home, 'profiles'));
  await pass(1);
  assert.deepEqual(saved(), [['a', '1']]);
});

test('never overwrites a file that it could not read', (t) => {
  const passing = createStore(t);
  mkdirSync(passing.file, { recursive: true });
  const store = passing.open();
  store.applyAction(set('b', 'new'));
  store.applyAction({ type: 'remove', key: 'c' });
  rmSync(passing.file, { recursive: true });
  writeFileSync(passing.file, '{"a": "1", "b": "old", "c": "3"}');
  store.flushSync();
  assert.deepEqual(passing.saved(), [
    ['a', '1'],
    ['b', 'new'],
  ]);

  const damaged = createStore(t, { content: '{"a": "1' });
  const other = damaged.open();
  other.applyAction(set('b', '2'));
  other.flushSync();
  assert.deepEqual(damaged.saved(), [['b', '2']]);
  const kept = readdirSync(damaged.profile).find((name) => name.includes('damaged')) ?? '';
  assert.equal(readFileSync(join(damaged.profile, kept), 'utf8'), '{"a": "1');
});

test('does not create an erased folder again before the next launch', async (t) => {
  const { open, home, profile, saved } = createStore(t, { content: '{"a": "1"}' });
  const store = open();
  store.applyAction(set('b', '2'));
  const slow = store.flush();
  store.erase();
  rmSync(join(home, 'profiles'), { recursive: true });
  store.applyAction(set('b', '3'));
  await slow;
  store.flushSync();
  assert.deepEqual(readdirSync(home), []);

  store.switchProfile(profile);
  assert.deepEqual(store.entries(), []);
  store.applyAction(set('c', '4'));
  store.flushSync();
  assert.deepEqual(saved(), [['c', '4']]);
});

test("lets a page whose harness has ended save the user's text, and nothing else", (t) => {
  const store = createStore(t).open();
  const page = { address: 'http://127.0.0.1:43129/' };
  const handlers = new Map<string, PageRequestHandler>();
  const core = createTestCoreServices({
    pageRequests: {
      handle: (channel: string, handler: PageRequestHandler) => handlers.set(channel, handler),
    },
  });
  const desk = { harness: { url: undefined }, window: { current: { page } as DesktopWindow } };
  const requests = createPageRequestRegistry(core, desk);
  const services = { ...core, ...desk, requests, desktopStorageManager: store };
  registerShellRequests({ services } as unknown as App, {} as Diagnostics);
  const request = <Values extends readonly unknown[]>(
    { channel }: PageRequest<Values, unknown>,
    ...values: Values
  ) => handlers.get(channel)?.({ page, mainFrame: true } as PageSender, values);

  request(desktopRequests.changeStorage, set('draft', 'Dear team'));
  assert.deepEqual(store.entries(), [['draft', 'Dear team']]);
  assert.throws(() => request(desktopRequests.openPath, '/'), /only available from the main/);
});
