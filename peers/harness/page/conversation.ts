import { agent } from './agent.ts';
import { createElement, queryElement } from './dom.ts';
import { type Session, type SessionTitle, STEP_PREFIX } from './protocol.ts';
import { showReplyFiles } from './reply-files.ts';
import { createTextElement, translated } from './texts.ts';

/** Long enough for screen readers to notice the text. */
const ANNOUNCEMENT_MS = 3000;

export interface Conversation {
  /** Stays alive while another conversation is shown, so that a reply can continue to arrive. */
  readonly element: HTMLElement;
  /** Absent until the first question is sent. */
  readonly session: SessionTitle | undefined;
  readonly isEmpty: boolean;
  readonly isAnswering: boolean;
  ask(text: string): void;
  stop(): void;
}

export interface ConversationOptions {
  readonly session: Session | undefined;
  /** The id of the assistant to start the conversation with. */
  readonly assistant: string | undefined;
  readonly chosenModel: () => string;
  /** Called when the first question has given the conversation its title. */
  readonly onStarted: (session: SessionTitle) => void;
  readonly onChanged: () => void;
}

export function createConversation(options: ConversationOptions): Conversation {
  const { assistant, chosenModel, onStarted, onChanged } = options;
  const element = createElement('div', { className: 'messages column', role: 'log' });
  let session: SessionTitle | undefined = options.session;
  let arriving: AbortController | undefined;

  for (const { role, content, failure, interrupted } of options.session?.messages ?? []) {
    const message = createMessage(role);
    message.add(content);
    element.append(message.element);
    if (role === 'assistant' && session) void showReplyFiles(message.element, session.id, content);
    if (interrupted) addNotice(createTextElement('span', 'interrupted'));
    else if (failure !== undefined) addNotice(describeFailure(failure));
  }
  if (element.lastElementChild?.matches('.user')) addNotice();

  /** Asks the agent. Repeats the last question if there is no text. */
  async function ask(text?: string): Promise<void> {
    if (text !== undefined) {
      const question = createMessage('user');
      question.add(text);
      element.append(question.element);
    }
    const reply = createMessage('assistant');
    reply.element.ariaBusy = 'true';
    // With each piece, a screen reader would read the whole reply again.
    reply.element.ariaLive = 'off';
    element.append(reply.element);
    const stopping = new AbortController();
    arriving = stopping;
    onChanged();

    const question = {
      ...(session ? { session: session.id } : assistant !== undefined && { assistant }),
      ...(text !== undefined && { text }),
    };
    let failure: string | undefined;
    try {
      const parts = agent.answer({ model: chosenModel(), ...question }, stopping.signal);
      for await (const part of parts) {
        if (part.kind === 'text') reply.add(part.text);
        else if (part.kind === 'failure') failure = part.message;
        else if (part.session.id !== session?.id) {
          session = part.session;
          onStarted(session);
        }
      }
    } catch {
      if (!stopping.signal.aborted) failure = '';
    }

    reply.element.ariaBusy = null;
    const content = reply.content();
    if (element.isConnected) announce(content);
    if (content === '') reply.element.remove();
    else if (session) void showReplyFiles(reply.element, session.id, content);
    if (failure !== undefined) addNotice(describeFailure(failure));
    else if (content === '') addNotice();
    arriving = undefined;
    onChanged();
  }

  /** Offers to ask the last question again. The style sheet hides the offer further up. */
  function addNotice(reason = createElement('span')): void {
    const again = createTextElement('button', 'askAgain', { type: 'button', className: 'link' });
    element.append(createElement('p', { className: 'notice' }, reason, again));
    again.onclick = () => {
      while (!element.lastElementChild?.matches('.user')) element.lastElementChild?.remove();
      ask();
    };
  }

  return {
    element,
    get session() {
      return session;
    },
    get isEmpty() {
      return element.childElementCount === 0;
    },
    get isAnswering() {
      return arriving !== undefined;
    },
    ask: (text) => void ask(text),
    async stop() {
      const stopping = arriving;
      // The harness then knows that the user wanted it, and keeps the reply as complete.
      if (session) await agent.stop(session.id).catch(() => {});
      stopping?.abort();
    },
  };
}

/** Lets screen readers read a reply aloud. Afterwards, nobody should find it in the page twice. */
function announce(reply: string): void {
  const spoken = queryElement('#spoken-reply', HTMLElement);
  spoken.textContent = reply;
  setTimeout(() => {
    if (spoken.textContent === reply) spoken.textContent = '';
  }, ANNOUNCEMENT_MS);
}

/** Returns the app's message, or a general one if the reason is unknown. */
function describeFailure(failure: string): HTMLElement {
  return failure === ''
    ? createTextElement('span', 'cutShort')
    : createElement('span', { textContent: failure });
}

function createMessage(role: 'user' | 'assistant') {
  const speaker = role === 'user' ? 'you' : 'agent';
  const element = createElement('article', { className: role, ariaLabel: translated(speaker) });
  element.dataset.speaker = speaker;
  const text = document.createTextNode('');
  let content = '';

  /** Shows the steps at the top of a reply apart from its text. */
  function add(piece: string): void {
    content += piece;
    if (role === 'assistant' && text.length === 0 && piece.startsWith(STEP_PREFIX)) {
      const [step = '', ...rest] = piece.split('\n\n');
      element.append(createElement('div', { className: 'step', textContent: `${step}\n\n` }));
      if (rest.length > 0 && rest.join('') !== '') add(rest.join('\n\n'));
      return;
    }
    if (piece === '') return;
    if (text.length === 0) element.append(text);
    text.appendData(piece);
  }

  return { element, add, content: () => content };
}
