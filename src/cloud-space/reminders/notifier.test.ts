import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AttentionItem, AttentionState, CloudSpaceFocus } from '../records.ts';
import { createCloudSpaceNotifier } from './notifier.ts';
import { reminderSummary } from './text.ts';

const MINUTE = 60_000;

function item(id: string, more: object = {}): AttentionItem {
  const message = {
    id,
    channelId: 'c1',
    text: id,
    authorId: 'li',
    authorName: 'Li',
    timestamp: new Date().toISOString(),
    parentId: null,
    mentions: [],
    attachments: [],
    systemNotice: null,
    ...more,
  };
  return {
    messageId: id,
    channelId: 'c1',
    channelName: 'general',
    threadRootId: null,
    message,
  } as unknown as AttentionItem;
}

const unread = (...items: readonly AttentionItem[]) =>
  ({ unread: items }) as unknown as AttentionState;

function setUp() {
  const shown: { title: string; body: string; click: () => void }[] = [];
  let focus: CloudSpaceFocus = null;
  let reveals = 0;
  let selfId = 'me';
  const notifier = createCloudSpaceNotifier({
    show(text, click, onSettled) {
      shown.push({ ...text, click });
      onSettled?.({ shown: true });
      return true;
    },
    locale: () => 'en',
    selfId: () => selfId,
    presence: () => ({ windowFocused: true, focus }),
    reveal: () => {
      reveals += 1;
    },
    log() {},
  });
  return {
    notifier,
    shown,
    reveals: () => reveals,
    setFocus(next: CloudSpaceFocus) {
      focus = next;
    },
    signInAs(id: string) {
      selfId = id;
    },
  };
}

test('notifies once of each new reminder, and sums up many of them', () => {
  const { notifier, shown, reveals, signInAs } = setUp();
  const old = ['a', 'b'].map((id) => item(id));
  notifier.observe(unread(...old));
  assert.equal(shown.length, 0);

  const fresh = Array.from({ length: 8 }, (_, index) => item(`new ${index}`));
  notifier.observe(unread(...fresh, ...old));
  notifier.observe(null);
  notifier.observe(unread(...fresh));
  assert.deepEqual(
    shown.map(({ body }) => body),
    ['new 4', 'new 3', 'new 2', 'new 1', 'new 0', 'Click to open the cloud space.'],
  );
  assert.equal(shown[0]?.title, '#general · Li');
  assert.equal(shown[5]?.title, '3 more new reminders');

  shown[4]?.click();
  assert.equal(reveals(), 1);
  const navigation = { channelId: 'c1', messageId: 'new 0' };
  assert.deepEqual(notifier.takePendingNavigation(), navigation);
  assert.equal(notifier.takePendingNavigation(), null);

  signInAs('another user');
  shown[3]?.click();
  assert.equal(reveals(), 1);
  assert.equal(notifier.takePendingNavigation(), null);
});

test('notifies of new reminders although the clock was wrong at the start', (t) => {
  const serverTime = Date.parse('2027-01-01T12:00:00Z');
  t.mock.timers.enable({ apis: ['Date'], now: serverTime + 180 * MINUTE });
  const { notifier, shown } = setUp();
  notifier.observe(unread());
  notifier.connected(serverTime);
  notifier.connected(serverTime + 60 * MINUTE);
  const sentAt = (minutes: number) => ({
    timestamp: new Date(serverTime + minutes * MINUTE).toISOString(),
  });
  notifier.observe(unread(item('new', sentAt(1)), item('backlog', sentAt(-11))));
  assert.deepEqual(
    shown.map(({ body }) => body),
    ['new'],
  );
});

test('does not notify of the user’s own, old or visible messages', () => {
  const { notifier, shown, setFocus } = setUp();
  notifier.observe(unread());
  const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString();
  setFocus({ channelId: 'c1', threadRootId: 'open' });
  notifier.observe(
    unread(
      item('on screen'),
      item('in the open thread', { parentId: 'open' }),
      item('in another thread', { parentId: 'other' }),
    ),
  );
  setFocus(null);
  notifier.observe(
    unread(
      item('own', { authorId: 'me' }),
      item('backlog', { timestamp: ago(11) }),
      item('recent', { timestamp: ago(9) }),
    ),
  );
  assert.deepEqual(
    shown.map(({ body }) => body),
    ['in another thread', 'recent'],
  );
});

test('summarizes a message in one line', () => {
  const mentions = [{ displayName: 'Ann', start: 4, end: 7 }];
  const file = { fileName: 'plan {count}.pdf' };
  const cases = [
    [{ text: 'ask\n@An', mentions }, 'ask @Ann'],
    [{ text: '汉'.repeat(121) }, `${'汉'.repeat(120)}…`],
    [{ text: ' ', attachments: [file] }, '[Attachment] plan {count}.pdf'],
    [{ text: '', attachments: [file, file] }, '[2 attachments]'],
    [{ text: '', systemNotice: { reason: ' out  of quota ' } }, 'out of quota'],
    [{ text: '' }, 'Click to view'],
  ] as const;
  for (const [message, summary] of cases) {
    assert.equal(reminderSummary(item('m', message).message, 'en'), summary);
  }
});
