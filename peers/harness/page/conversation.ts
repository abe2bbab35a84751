import { agent } from './agent.ts';
import { createElement } from './dom.ts';
import type { Session, SessionTitle } from './protocol.ts';
import { showReplyFiles } from './reply-files.ts';
import { setTranslatedText } from './texts.ts';

export interface Conversation {
  /** Stays alive while another conversation is shown, so an answer goes on arriving in it. */
  readonly element: HTMLElement;
  readonly title: string;
  readonly empty: boolean;
  readonly answering: boolean;
  ask(text: string): void;
  stop(): void;
}

export interface ConversationOptions {
  readonly session: Session | undefined;
  readonly chosenModel: () => string;
  /** It has a title from now on. */
  readonly onBegun: (session: SessionTitle) => void;
  readonly onChanged: () => void;
}

export function createConversation(options: ConversationOptions): Conversation {
  const { chosenModel, onBegun, onChanged } = options;
  const element = createElement('div', { className: 'messages column', role: 'log' });
  let session: SessionTitle | undefined = options.session;
  let arriving: AbortController | undefined;

  for (const { role, content, failure } of options.session?.messages ?? []) {
    const message = createMessage(role, content);
    element.append(message);
    if (role === 'assistant' && session) void showReplyFiles(message, session.id, content);
    if (failure !== undefined) addNotice(failure);
  }
  if (element.lastElementChild?.matches('.user')) addNotice();

  /** Without a text, the last question again. */
  async function ask(text?: string): Promise<void> {
    if (text !== undefined) element.append(createMessage('user', text));
    const words = document.createTextNode('');
    const answer = createMessage('assistant', words);
    answer.ariaBusy = 'true';
    element.append(answer);
    const stopping = new AbortController();
    arriving = stopping;
    onChanged();

    const question = {
      ...(session && { session: session.id }),
      ...(text !== undefined && { text }),
    };
    let failure: string | undefined;
    try {
      const parts = agent.answer({ model: chosenModel(), ...question }, stopping.signal);
      for await (const part of parts) {
        if (part.kind === 'text') words.appendData(part.text);
        else if (part.kind === 'failure') failure = part.message;
        else if (part.session.id !== session?.id) {
          session = part.session;
          onBegun(session);
        }
      }
    } catch {
      if (!stopping.signal.aborted) failure = '';
    }

    answer.ariaBusy = null;
    if (words.length === 0) answer.remove();
    else if (session) void showReplyFiles(answer, session.id, words.data);
    if (failure !== undefined || words.length === 0) addNotice(failure);
    arriving = undefined;
    onChanged();
  }

  /**
   * Under a question without a whole answer: the reason, empty when nobody gave one, and the way to
   * ask again, which shows only at the conversation's end.
   */
  function addNotice(reason?: string): void {
    const again = createElement('button', { type: 'button', className: 'link' });
    setTranslatedText(again, 'askAgain');
    const text = createElement('span', { textContent: reason ?? '' });
    if (reason === '') setTranslatedText(text, 'cutShort');
    element.append(createElement('p', { className: 'notice' }, text, again));
    again.onclick = () => {
      while (!element.lastElementChild?.matches('.user')) element.lastElementChild?.remove();
      ask();
    };
  }

  return {
    element,
    get title() {
      return session?.title ?? '';
    },
    get empty() {
      return element.childElementCount === 0;
    },
    get answering() {
      return arriving !== undefined;
    },
    ask: (text) => void ask(text),
    stop: () => arriving?.abort(),
  };
}

function createMessage(role: 'user' | 'assistant', content: string | Text): HTMLElement {
  return createElement('article', { className: role }, content);
}
