import type { CloudSpaceMessage } from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import { createChannelFiles } from './channel-files.ts';
import type { CloudSpaceBridge } from './channels.ts';
import { createElement } from './dom.ts';
import { createList, type List } from './rows.ts';
import { createTextElement, language } from './texts.ts';

const TEXTS = {
  reply: { zh: '回复', en: 'Reply' },
  empty: { zh: '还没有消息。', en: 'There are no messages yet.' },
} as const satisfies Record<string, Bilingual>;

export interface Messages extends List<CloudSpaceMessage> {
  /** Scrolls to the message. Returns false if it is not in the list. */
  reveal(messageId: string): boolean;
}

/** Creates the list of a channel's messages. `reply` opens the thread of a message. */
export function createMessages(space: CloudSpaceBridge, reply: (rootId: string) => void): Messages {
  const list = createList('posts', draw, TEXTS.empty);

  function draw(message: CloudSpaceMessage): HTMLElement {
    const { id, authorName, timestamp, attachments, parentId, threadReplyCount } = message;
    const item = createElement(
      'li',
      { id: `message-${id}` },
      createElement(
        'p',
        { className: 'quiet' },
        createElement('b', { textContent: authorName }),
        ' ',
        timeOf(timestamp),
      ),
      createElement('article', {}, ...contentOf(message)),
    );
    if (attachments.length > 0) item.append(...createChannelFiles(space, attachments));
    if (parentId === null) {
      const button = createTextElement('button', TEXTS.reply, {
        type: 'button',
        className: 'link quiet',
      });
      button.onclick = () => reply(id);
      const count = threadReplyCount > 0 ? ` ${threadReplyCount}` : '';
      item.append(createElement('p', { className: 'actions' }, button, count));
    }
    return item;
  }

  return {
    ...list,
    reveal(messageId) {
      const message = document.getElementById(`message-${messageId}`);
      message?.scrollIntoView({ block: 'center' });
      return message !== null;
    },
  };
}

/** Returns the text with the mentioned members in bold. */
function contentOf({ text, mentions }: CloudSpaceMessage): readonly (Node | string)[] {
  let end = 0;
  const parts = mentions.flatMap((mention) => {
    const before = text.slice(end, mention.start);
    end = mention.end;
    return [before, createElement('b', { textContent: `@${mention.displayName}` })];
  });
  return [...parts, text.slice(end)];
}

function timeOf(timestamp: string): string {
  const time = new Date(timestamp);
  return time.toLocaleString(language(), { dateStyle: 'short', timeStyle: 'short' });
}
