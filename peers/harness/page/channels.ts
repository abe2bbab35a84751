import type { createCloudSpaceBridge } from '../../../src/cloud-space/page.ts';
import type {
  AttentionState,
  CloudSpaceChannel,
  CloudSpaceMessage,
  ReminderNavigation,
} from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import { createMessages } from './channel-messages.ts';
import { createElement } from './dom.ts';
import { fileFailureText } from './file-failures.ts';
import { createMessageComposer } from './message-composer.ts';
import { createList } from './rows.ts';
import type { Section } from './sections.ts';
import { createTextElement, setTranslatedText } from './texts.ts';

declare global {
  var ravkCloudSpace: CloudSpaceBridge | undefined;
}

export type CloudSpaceBridge = ReturnType<typeof createCloudSpaceBridge>;

/** What is open: a channel, or in it the answers to one message, or what was said around it long ago. */
interface Place {
  readonly channelId: string;
  readonly rootId?: string | undefined;
  readonly around?: string;
}

const TEXTS = {
  title: { zh: '频道', en: 'Channels' },
  offline: {
    zh: '现在连不上服务器，恢复后会自动更新。',
    en: 'The server cannot be reached right now. This page goes on by itself.',
  },
  gone: { zh: '这里已经看不到了。', en: 'This can no longer be seen.' },
  quiet: { zh: '还没有人说话。', en: 'Nobody has said anything yet.' },
  back: { zh: '返回频道', en: 'Back to the channel' },
} as const satisfies Record<string, Bilingual>;

let opened: CloudSpaceChannel | undefined;

/** The one that the person looks at, or has looked at last. */
export const openChannel = (): CloudSpaceChannel | undefined => opened;

/** Where the person works with their team. */
export const channels: Section = {
  name: 'channels',
  title: TEXTS.title,
  icon: 'M7.5 3.5 6 16.5M14 3.5l-1.5 13M3.5 7.5h13M3.5 12.5h13',
  open() {
    const { ravkCloudSpace } = globalThis;
    return ravkCloudSpace && openChannels(ravkCloudSpace);
  },
};

function openChannels(space: CloudSpaceBridge): readonly Node[] {
  const notice = createElement('p', { className: 'notice', role: 'status', hidden: true });
  const back = createTextElement('button', TEXTS.back, {
    type: 'button',
    className: 'link',
    hidden: true,
  });
  const list = createList('channels', drawChannel);
  const messages = createMessages(space, (rootId) => place && go({ ...place, rootId }));
  const writer = createMessageComposer(space, { place: () => place, written: () => read() });
  let known: readonly CloudSpaceChannel[] = [];
  let place: Place | undefined;
  let attention: AttentionState | null = null;

  function tell(text?: Bilingual): void {
    notice.hidden = text === undefined;
    if (text) setTranslatedText(notice, text);
  }

  const isShown = () => location.hash === '#/channels';

  function focus(): void {
    const { channelId = null, rootId } = place ?? {};
    void space.setFocus(
      isShown() ? { channelId, ...(rootId !== undefined && { threadRootId: rootId }) } : null,
    );
  }

  function drawList(): void {
    list.show(
      known.map(({ id, name }) => ({
        id,
        name,
        unread: attention?.unreadByChannel[id] ?? 0,
        open: id === place?.channelId,
      })),
    );
  }

  function drawChannel({ id, name, unread, open }: Readonly<ListedChannel>): HTMLElement {
    const button = createElement('button', { type: 'button', textContent: `# ${name}` });
    button.ariaCurrent = open ? 'true' : null;
    if (unread > 0) button.append(' ', createElement('b', { textContent: String(unread) }));
    button.onclick = () => go({ channelId: id });
    return createElement('li', {}, button);
  }

  async function go(next: Place): Promise<void> {
    place = next;
    opened = known.find(({ id }) => id === next.channelId);
    back.hidden = isNow(next);
    messages.element.classList.toggle('thread', next.rootId !== undefined);
    messages.show([]);
    writer.moved();
    drawList();
    focus();
    await read();
  }

  function ask({ channelId, rootId, around }: Place) {
    if (rootId !== undefined) return space.thread(rootId);
    return around === undefined ? space.messages(channelId) : space.around(channelId, around);
  }

  /** What belongs to a place that the person has left meanwhile is not shown. */
  async function read(): Promise<void> {
    const asked = place;
    if (!asked) return;
    const answer = await ask(asked);
    if (place !== asked) return;
    if (answer.kind !== 'ok') return failed(answer.kind);
    const { value } = answer;
    show('root' in value ? [value.root, ...value.replies] : value.messages);
  }

  function show(all: readonly CloudSpaceMessage[]): void {
    tell(all.length === 0 ? TEXTS.quiet : undefined);
    messages.show(all);
    void markRead();
  }

  /** What is there already stays: it was true a moment ago. */
  function failed(kind: string): void {
    tell(kind === 'not-found' ? TEXTS.gone : fileFailureText(kind));
  }

  /** Whoever has it before them has read it. */
  async function markRead(): Promise<void> {
    if (!isShown() || !document.hasFocus()) return;
    const seen = attention?.unread.filter(({ channelId, message }) => {
      const here = place?.rootId === undefined ? null : place.rootId;
      return channelId === place?.channelId && message.parentId === here;
    });
    // The app takes no more at once. When these are read, it says so, and the rest follows.
    const ids = seen?.slice(0, 1000).map(({ messageId }) => messageId) ?? [];
    if (ids.length > 0) await space.markAttentionRead(ids);
  }

  async function refresh(): Promise<void> {
    showOverview(await space.overview());
  }

  function showOverview(answer: Awaited<ReturnType<CloudSpaceBridge['overview']>>): void {
    if (answer.kind !== 'ok') {
      failed(answer.kind);
      return;
    }
    known = answer.value.channels;
    const stays = known.some(({ id }) => id === place?.channelId);
    const [first] = known;
    if (!stays && first) void go({ channelId: first.id });
    drawList();
  }

  async function takePlace(): Promise<void> {
    const wanted: ReminderNavigation | null = await space.takePendingNavigation();
    if (!wanted) return;
    const { channelId, rootId, messageId } = wanted;
    location.hash = '/channels';
    await go({ channelId, rootId });
    if (messages.reveal(messageId) || rootId !== undefined) return;
    await go({ channelId, around: messageId });
    messages.reveal(messageId);
  }

  space.onUpdate((update) => {
    switch (update.kind) {
      case 'overview':
        return showOverview(update.result);
      case 'messages':
        if (update.channelId !== place?.channelId || !isNow(place)) return;
        return update.result.kind === 'ok'
          ? show(update.result.value.messages)
          : failed(update.result.kind);
      case 'thread':
        return void read();
      case 'attention':
        attention = update.attention;
        drawList();
        return void markRead();
      case 'connection':
        // What has changed meanwhile comes by itself.
        if (update.state === 'offline') tell(TEXTS.offline);
        return;
      case 'reset':
        return focus();
    }
  });
  space.onNavigate(takePlace);
  back.onclick = () => place && go({ channelId: place.channelId });
  addEventListener('hashchange', () => {
    focus();
    if (!isShown()) return;
    // Meanwhile nobody has told the page what has changed in it.
    void refresh();
    void read();
  });
  addEventListener('focus', markRead);

  void space.activate();
  void refresh().then(takePlace);
  // Wherever the person has scrolled to, they see what came of their words.
  writer.element.prepend(notice);
  return [list.element, back, messages.element, writer.element];
}

/** Whether new messages appear there. */
const isNow = ({ rootId, around }: Place) => rootId === undefined && around === undefined;

interface ListedChannel {
  readonly id: string;
  readonly name: string;
  readonly unread: number;
  readonly open: boolean;
}
