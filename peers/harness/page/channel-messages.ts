import type { CloudSpaceMessage } from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import { createChannelFiles } from './channel-files.ts';
import type { CloudSpaceBridge } from './channels.ts';
import { createElement } from './dom.ts';
import { createList, type List } from './rows.ts';
import { createTextElement, language } from './texts.ts';

const TEXTS = {
  reply: { zh: '回复', en: 'Reply' },
} as const satisfies Record<string, Bilingual>;

export interface Messages extends List<CloudSpaceMessage> {
  /** Brings it before the person's eyes. False: it is not there. */
  reveal(messageId: string): boolean;
}

/** What people have written, and what can be done with it. */
export function createMessages(space: CloudSpaceBridge, reply: (rootId: string) => void): Messages {
  const list = createList('posts', draw);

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
      createElement('article', {}, ...wordsOf(message)),
    );
    if (attachments.length > 0) item.append(...createChannelFiles(space, attachments));
    if (parentId === null) {
      const answer = createTextElement('button', TEXTS.reply, {
        type: 'button',
        className: 'link quiet',
      });
      answer.onclick = () => reply(id);
      const count = threadReplyCount > 0 ? ` ${threadReplyCount}` : '';
      item.append(createElement('p', { className: 'acts' }, answer, count));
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

/** With whoever is mentioned in bold. */
function wordsOf({ text, mentions }: CloudSpaceMessage): readonly (Node | string)[] {
  let end = 0;
  const words = mentions.flatMap((mention) => {
    const before = text.slice(end, mention.start);
    end = mention.end;
    return [before, createElement('b', { textContent: `@${mention.displayName}` })];
  });
  return [...words, text.slice(end)];
}

function timeOf(timestamp: string): string {
  const time = new Date(timestamp);
  return time.toLocaleString(language(), { dateStyle: 'short', timeStyle: 'short' });
}
