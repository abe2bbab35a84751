import { agent } from './agent.ts';
import { create } from './dom.ts';
import type { Session, SessionTitle } from './protocol.ts';
import { speak } from './texts.ts';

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
  const element = create('div', { className: 'messages column', role: 'log' });
  let session: SessionTitle | undefined = options.session;
  let arriving: AbortController | undefined;

  for (const { role, content, failure } of options.session?.messages ?? []) {
    element.append(createMessage(role, content));
    if (failure !== undefined) offerToAskAgain(failure);
  }
  if (options.session?.messages.at(-1)?.role === 'user') offerToAskAgain();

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
    if (failure !== undefined) offerToAskAgain(failure);
    else if (words.length === 0) offerToAskAgain();
    arriving = undefined;
    onChanged();
  }

  /** The reason is for the person; empty when there is none to give. */
  function offerToAskAgain(reason?: string): void {
    const again = create('button', { type: 'button', className: 'link' });
    speak(again, 'askAgain');
    const notice = create('p', { className: 'notice' });
    if (reason !== undefined) {
      const text = create('span', { textContent: reason });
      if (reason === '') speak(text, 'cutShort');
      notice.append(text);
    }
    notice.append(again);
    element.append(notice);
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
  return create('article', { className: role }, content);
}
