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
import { listFailureText } from './file-failures.ts';
import { createMessageComposer } from './message-composer.ts';
import { createList } from './rows.ts';
import type { Section } from './sections.ts';
import { createTextElement, setTranslatedText } from './texts.ts';

declare global {
  var ravkCloudSpace: CloudSpaceBridge | undefined;
}

export type CloudSpaceBridge = ReturnType<typeof createCloudSpaceBridge>;

/** Part of a channel that the page shows: its latest messages, a thread, or an old message. */
interface ChannelView {
  readonly channelId: string;
  readonly rootId?: string | undefined;
  readonly around?: string;
}

const TEXTS = {
  title: { zh: '频道', en: 'Channels' },
  offline: {
    zh: '无法连接服务器，恢复后会自动更新。',
    en: 'The server cannot be reached. This page updates automatically when it is back.',
  },
  gone: {
    zh: '这条内容已被删除，或你已无权查看。',
    en: 'This was deleted, or you can no longer see it.',
  },
  back: { zh: '返回频道', en: 'Back to the channel' },
} as const satisfies Record<string, Bilingual>;

let lastChannel: CloudSpaceChannel | undefined;

/** Returns the channel that the user looks at, or has looked at last. */
export const openChannel = (): CloudSpaceChannel | undefined => lastChannel;

/** The channels in which the user works with their team. */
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
  const messages = createMessages(space, (rootId) => {
    if (!view) return;
    void go({ ...view, rootId });
    composer.focus();
  });
  const composer = createMessageComposer(space, { view: () => view, onSent: () => read() });
  let known: readonly CloudSpaceChannel[] = [];
  let view: ChannelView | undefined;
  let attention: AttentionState | null = null;
  messages.wait();

  function showNotice(text?: Bilingual): void {
    notice.hidden = text === undefined;
    if (text) setTranslatedText(notice, text);
  }

  const isShown = () => location.hash === '#/channels';

  function focus(): void {
    const { channelId = null, rootId } = view ?? {};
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
        open: id === view?.channelId,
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

  async function go(next: ChannelView): Promise<boolean> {
    view = next;
    lastChannel = known.find(({ id }) => id === next.channelId);
    back.hidden = showsNewMessages(next);
    messages.element.classList.toggle('thread', next.rootId !== undefined);
    messages.wait();
    composer.follow();
    drawList();
    focus();
    return read();
  }

  function request({ channelId, rootId, around }: ChannelView) {
    if (rootId !== undefined) return space.thread(rootId);
    return around === undefined ? space.messages(channelId) : space.around(channelId, around);
  }

  /**
   * Returns whether the messages are shown. Ignores the response if the user has opened something
   * else meanwhile.
   */
  async function read(): Promise<boolean> {
    const requested = view;
    if (!requested) return false;
    const response = await request(requested);
    if (view !== requested) return false;
    if (response.kind !== 'ok') {
      fail(response.kind);
      return false;
    }
    const { value } = response;
    show('root' in value ? [value.root, ...value.replies] : value.messages);
    return true;
  }

  function show(all: readonly CloudSpaceMessage[]): void {
    showNotice();
    messages.show(all);
    void markRead();
  }

  /** Keeps the messages that are shown: they are only a little old. */
  function fail(kind: string): void {
    messages.fail();
    showNotice(kind === 'not-found' ? TEXTS.gone : listFailureText(kind));
  }

  /** Marks what is shown as read, if the user can see it. */
  async function markRead(): Promise<void> {
    if (!isShown() || !document.hasFocus()) return;
    const seen = attention?.unread.filter(({ channelId, message }) => {
      const here = view?.rootId === undefined ? null : view.rootId;
      return channelId === view?.channelId && message.parentId === here;
    });
    // The app takes 1000 at once. It then reports the change, and the rest follows.
    const ids = seen?.slice(0, 1000).map(({ messageId }) => messageId) ?? [];
    if (ids.length > 0) await space.markAttentionRead(ids);
  }

  async function refresh(): Promise<void> {
    showOverview(await space.overview());
  }

  function showOverview(response: Awaited<ReturnType<CloudSpaceBridge['overview']>>): void {
    if (response.kind !== 'ok') {
      fail(response.kind);
      return;
    }
    known = response.value.channels;
    const stays = known.some(({ id }) => id === view?.channelId);
    const [first] = known;
    if (!stays && first) void go({ channelId: first.id });
    if (!first) messages.show([]);
    drawList();
  }

  /** Opens the message whose notification the user has clicked. */
  async function followNotification(): Promise<void> {
    const wanted: ReminderNavigation | null = await space.takePendingNavigation();
    if (!wanted) return;
    const { channelId, rootId, messageId } = wanted;
    location.hash = '/channels';
    // Without a connection, the latest messages appear as soon as it is back.
    if (!(await go({ channelId, rootId }))) return;
    if (messages.reveal(messageId) || rootId !== undefined) return;
    await go({ channelId, around: messageId });
    messages.reveal(messageId);
  }

  space.onUpdate((update) => {
    switch (update.kind) {
      case 'overview':
        return showOverview(update.result);
      case 'messages':
        if (update.channelId !== view?.channelId || !showsNewMessages(view)) return;
        return update.result.kind === 'ok'
          ? show(update.result.value.messages)
          : fail(update.result.kind);
      case 'thread':
        return void read();
      case 'attention':
        attention = update.attention;
        drawList();
        return void markRead();
      case 'connection':
        // When the connection is back, the app sends what has changed.
        if (update.state === 'offline') showNotice(TEXTS.offline);
        return;
      case 'reset':
        return focus();
    }
  });
  space.onNavigate(followNotification);
  back.onclick = () => view && go({ channelId: view.channelId });
  addEventListener('hashchange', () => {
    focus();
    if (!isShown()) return;
    // While the section was hidden, the app sent no changes.
    void refresh();
    void read();
  });
  addEventListener('focus', markRead);

  void space.activate();
  void refresh().then(followNotification);
  // The composer is always in view, however far the user has scrolled.
  composer.element.prepend(notice);
  return [list.element, back, messages.element, composer.element];
}

/** Returns false for a thread, and for old messages. */
const showsNewMessages = ({ rootId, around }: ChannelView) =>
  rootId === undefined && around === undefined;

interface ListedChannel {
  readonly id: string;
  readonly name: string;
  readonly unread: number;
  readonly open: boolean;
}
