import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PagePush, RequestSender } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import type { Guest, GuestOptions, GuestRequest } from '../../platform/index.ts';
import { BrowserGuests } from './browser-guests.ts';
import type { PartitionScope } from './partition-store.ts';

const OF_ANN: PartitionScope = { kind: 'persistent', prefix: 'zavro-browser-ann-1-', slot: '1' };

/** A document of the agent's page. */
function openDocument() {
  const gone = createSignal<[]>(assert.ifError);
  const pushed: unknown[] = [];
  let left = false;
  const document: RequestSender = {
    address: 'http://127.0.0.1/',
    push: ({ channel }: PagePush<readonly unknown[]>, ...values: readonly unknown[]) =>
      void pushed.push([channel, ...values]),
    createFileUrl: () => '',
    onGone(listener) {
      if (left) queueMicrotask(listener);
      return gone.subscribe(listener);
    },
  };
  return {
    document,
    pushed,
    leave() {
      left = true;
      gone.emit();
    },
  };
}

function start(
  scope: PartitionScope | Promise<PartitionScope> = OF_ANN,
  { adopted = OF_ANN, isDeaf = false, isStuck = false } = {},
) {
  const opened: (GuestOptions & ReturnType<typeof scriptedGuest>)[] = [];
  const erased: string[] = [];
  const lines: string[] = [];
  const guests = new BrowserGuests({
    storage: {
      scope: async () => scope,
      async adopt() {
        erased.push('foreign folders');
        return adopted;
      },
      forget: async () => void erased.push('record'),
    },
    async openGuest(options) {
      if (isStuck) return new Promise(() => {});
      const guest = scriptedGuest(isDeaf);
      opened.push({ ...options, ...guest });
      return guest.guest;
    },
    erase: async (partition) => void erased.push(partition),
    filterScript: '',
    protectedUrls: () => ['http://127.0.0.1:1/'],
    log: (message) => void lines.push(message),
    releaseTimeoutMs: 20,
  });
  return { guests, opened, erased, lines };
}

function scriptedGuest(isDeaf: boolean) {
  const closed = createSignal<[]>(assert.ifError);
  const refused = createSignal<[GuestRequest & { readonly reason: string }]>(assert.ifError);
  const newWindows = createSignal<[string]>(assert.ifError);
  let destroyed = false;
  const guest = {
    get destroyed() {
      return destroyed;
    },
    close() {
      if (isDeaf) return;
      destroyed = true;
      closed.emit();
    },
    onClosed: closed.subscribe,
    onRefused: refused.subscribe,
    onNewWindow: newWindows.subscribe,
  } as Partial<Guest> as Guest;
  return { guest, refuse: refused.emit, openWindow: newWindows.emit };
}

test('a lease opens one guest, for its own document and in its own partition', async () => {
  const { guests, opened } = start();
  const [ours, other] = [openDocument(), openDocument()];
  const { lease, partition } = await guests.acquire(ours.document, 'cwd:/work');
  assert.equal((await guests.acquire(ours.document, 'cwd:/work')).partition, partition);
  assert.notEqual((await guests.acquire(ours.document, 'cwd:/play')).partition, partition);

  const refusal = /no lease of its own/;
  await assert.rejects(guests.attach(other.document, lease, partition), refusal);
  await assert.rejects(guests.attach(ours.document, lease, 'persist:main'), refusal);
  await assert.rejects(guests.attach(ours.document, 'unknown', partition), refusal);
  const waiting = guests.guestOf(lease);
  const guest = await guests.attach(ours.document, lease, partition);
  assert.deepEqual([await waiting, guests.guestIn(ours.document, lease)], [guest, guest]);
  assert.equal(guests.guestIn(other.document, lease), undefined);
  await assert.rejects(guests.attach(ours.document, lease, partition), refusal);
  assert.equal(opened.length, 1);

  await assert.rejects(guests.release(other.document, lease), /belongs to another window/);
  await assert.rejects(guests.release(ours.document, 7), /invalid guest lease/);
  await guests.release(ours.document, lease);
  await guests.release(ours.document, lease);
  assert.equal(guest.destroyed, true);
  await assert.rejects(guests.guestOf(lease), /unknown guest lease/);
});

test('only somebody signed in, in a document that is still there, gets a few leases', async () => {
  const { document, leave } = openDocument();
  await assert.rejects(
    start({ kind: 'closed' }).guests.acquire(document, 'a'),
    /nobody is signed in/,
  );
  const scope = Promise.withResolvers<PartitionScope>();
  const { guests } = start(scope.promise);
  for (const key of ['', 7, 'a'.repeat(4097)]) {
    await assert.rejects(guests.acquire(document, key), /identity is required/);
  }
  const asked = Array.from({ length: 65 }, () => guests.acquire(document, 'a'));
  scope.resolve(OF_ANN);
  const outcomes = await Promise.allSettled(asked);
  const refused = outcomes.filter((outcome) => outcome.status === 'rejected');
  assert.deepEqual(
    refused.map(({ reason }) => reason.message),
    ['desktop browser: too many open browser tabs'],
  );

  const late = guests.acquire(document, 'a');
  leave();
  await assert.rejects(late, /went away/);
});

test('an agent hears of refused navigations, a person gets new windows as tabs', async () => {
  const { guests, opened } = start();
  const { document, pushed } = openDocument();
  const blocked: unknown[] = [];
  const ofPerson = await guests.acquire(document, 'a');
  const ofAgent = await guests.acquire(document, 'a', {
    onNavigationBlocked: (...values) => void blocked.push(values),
  });
  for (const { lease, partition } of [ofPerson, ofAgent]) {
    await guests.attach(document, lease, partition);
  }
  for (const { refuse, openWindow } of opened) {
    refuse({ address: 'http://localhost/', resource: 'main-frame', reason: 'loopback' });
    refuse({ address: 'http://localhost/a.png', resource: 'image', reason: 'address' });
    openWindow('HTTP://Shop.test');
    openWindow('http://127.0.0.1:1/secret');
    openWindow('javascript:alert(1)');
  }
  assert.deepEqual(blocked, [['loopback', 'http://localhost/', true]]);
  const request = { lease: ofPerson.lease, url: 'http://shop.test/' };
  assert.deepEqual(pushed, [['ravk-desktop:browser-open-requested', request]]);
  assert.deepEqual(
    opened.map(({ filter }) => filter.facts),
    ['person', 'agent'].map((user) => ({ user, protectedUrls: ['http://127.0.0.1:1/'] })),
  );
});

test('guests end with their document, and what is kept for nobody is erased', async () => {
  const { guests, opened, erased } = start({ kind: 'ephemeral' });
  const { document, leave } = openDocument();
  const { lease, partition } = await guests.acquire(document, 'a');
  await guests.acquire(document, 'never opened');
  await guests.attach(document, lease, partition);
  const early = await guests.acquire(document, 'a');
  const waiting = guests.guestOf(early.lease);
  leave();
  await assert.rejects(waiting, /ended before its guest attached/);
  await new Promise(setImmediate);
  assert.deepEqual([opened[0]?.guest.destroyed, erased], [true, [partition]]);
});

test('another user, and a sign-out, leave no guest and no login behind', async () => {
  const ofBen: PartitionScope = { kind: 'persistent', prefix: 'zavro-browser-ben-2-', slot: '2' };
  for (const isDeaf of [false, true]) {
    const { guests, opened, erased, lines } = start(OF_ANN, { adopted: ofBen, isDeaf });
    const { document } = openDocument();
    const { lease, partition } = await guests.acquire(document, 'a');
    await guests.attach(document, lease, partition);
    if (isDeaf) await guests.signOut();
    else await guests.adoptIdentity({ kind: 'user', id: 'ben' });
    const folders = 'foreign folders';
    assert.deepEqual(erased, isDeaf ? [partition, 'record'] : [folders, partition, folders]);
    assert.equal(opened[0]?.guest.destroyed, !isDeaf);
    // One that hangs keeps nobody from leaving.
    assert.equal(lines.length, isDeaf ? 1 : 0);
    await assert.rejects(guests.guestOf(lease), /unknown guest lease/);
  }
});

test('nobody who leaves waits for a page that never comes', async () => {
  const { guests, erased } = start(OF_ANN, { isStuck: true });
  const { document } = openDocument();
  const { lease, partition } = await guests.acquire(document, 'a');
  void guests.attach(document, lease, partition);
  await guests.signOut();
  assert.deepEqual(erased, [partition, 'record']);
});
