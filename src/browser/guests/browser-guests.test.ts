import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PagePush, RequestSender } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import type { Guest, GuestOptions, GuestRequest } from '../../platform/index.ts';
import { BrowserGuests } from './browser-guests.ts';
import type { PartitionScope } from './partition-store.ts';

const OF_ANN: PartitionScope = { kind: 'persistent', prefix: 'zavro-browser-ann-1-', slot: '1' };

/** Creates a fake document of the agent's page. */
function openDocument() {
  const gone = createSignal<[]>(assert.ifError);
  const pushed: unknown[] = [];
  let isGone = false;
  const document: RequestSender = {
    address: 'http://127.0.0.1/',
    push: ({ channel }: PagePush<readonly unknown[]>, ...values: readonly unknown[]) =>
      void pushed.push([channel, ...values]),
    createFileUrl: () => '',
    onGone(listener) {
      if (isGone) queueMicrotask(listener);
      return gone.subscribe(listener);
    },
  };
  return {
    document,
    pushed,
    leave() {
      isGone = true;
      gone.emit();
    },
  };
}

function start(
  scope: PartitionScope | Promise<PartitionScope> = OF_ANN,
  { adopted = OF_ANN, ignoresClose = false, neverOpens = false } = {},
) {
  const opened: (GuestOptions & ReturnType<typeof scriptedGuest>)[] = [];
  const erased: string[] = [];
  const logLines: string[] = [];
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
      if (neverOpens) return new Promise(() => {});
      const guest = scriptedGuest(ignoresClose);
      opened.push({ ...options, ...guest });
      return guest.guest;
    },
    erase: async (partition) => void erased.push(partition),
    filterScript: '',
    protectedUrls: () => ['http://127.0.0.1:1/'],
    log: (message) => void logLines.push(message),
    releaseTimeoutMs: 20,
  });
  return { guests, opened, erased, logLines };
}

function scriptedGuest(ignoresClose: boolean) {
  const closed = createSignal<[]>(assert.ifError);
  const refused = createSignal<[GuestRequest & { readonly reason: string }]>(assert.ifError);
  const newWindows = createSignal<[string]>(assert.ifError);
  let destroyed = false;
  const guest = {
    get destroyed() {
      return destroyed;
    },
    close() {
      if (ignoresClose) return;
      destroyed = true;
      closed.emit();
    },
    onClosed: closed.subscribe,
    onRefused: refused.subscribe,
    onNewWindow: newWindows.subscribe,
  } as Partial<Guest> as Guest;
  return { guest, refuse: refused.emit, openWindow: newWindows.emit };
}

test('lets a lease open one guest, only in its own document and partition', async () => {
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

test('refuses leases without a signed-in user, for closed documents and above the limit', async () => {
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

test('reports blocked navigations of the agent, and opens new windows of the user as tabs', async () => {
  const { guests, opened } = start();
  const { document, pushed } = openDocument();
  const blocked: unknown[] = [];
  const ofUser = await guests.acquire(document, 'a');
  const ofAgent = await guests.acquire(document, 'a', {
    onNavigationBlocked: (...values) => void blocked.push(values),
  });
  for (const { lease, partition } of [ofUser, ofAgent]) {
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
  const request = { lease: ofUser.lease, url: 'http://shop.test/' };
  assert.deepEqual(pushed, [['ravk-desktop:browser-open-requested', request]]);
  assert.deepEqual(
    opened.map(({ filter }) => filter.facts),
    ['user', 'agent'].map((tabOf) => ({ tabOf, protectedUrls: ['http://127.0.0.1:1/'] })),
  );
});

test('closes the guests of a closed document and erases partitions in memory', async () => {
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

test('closes all guests and deletes their logins on sign-out and for another user', async () => {
  const ofBen: PartitionScope = { kind: 'persistent', prefix: 'zavro-browser-ben-2-', slot: '2' };
  for (const ignoresClose of [false, true]) {
    const { guests, opened, erased, logLines } = start(OF_ANN, { adopted: ofBen, ignoresClose });
    const { document } = openDocument();
    const { lease, partition } = await guests.acquire(document, 'a');
    await guests.attach(document, lease, partition);
    if (ignoresClose) await guests.signOut();
    else await guests.adoptIdentity({ kind: 'user', id: 'ben' });
    const folders = 'foreign folders';
    assert.deepEqual(erased, ignoresClose ? [partition, 'record'] : [folders, partition, folders]);
    assert.equal(opened[0]?.guest.destroyed, !ignoresClose);
    // A guest that does not close must not block the sign-out.
    assert.equal(logLines.length, ignoresClose ? 1 : 0);
    await assert.rejects(guests.guestOf(lease), /unknown guest lease/);
  }
});

test('signs out while a guest is still opening', async () => {
  const { guests, erased } = start(OF_ANN, { neverOpens: true });
  const { document } = openDocument();
  const { lease, partition } = await guests.acquire(document, 'a');
  void guests.attach(document, lease, partition);
  await guests.signOut();
  assert.deepEqual(erased, [partition, 'record']);
});
