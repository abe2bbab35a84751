import { agent } from './agent.ts';
import { type Conversation, createConversation } from './conversation.ts';
import { createElement, queryElement } from './dom.ts';
import type { Model, Session, SessionTitle } from './protocol.ts';

export interface ConversationsOptions {
  readonly models: readonly Model[];
  readonly onBegun: (session: SessionTitle) => void;
  readonly onChanged: () => void;
}

export interface Conversations {
  /** Without an id, a new one. */
  show(id?: string): Promise<void>;
  /** Of the shown conversation; empty until it has begun. */
  title(): string;
  /** The shown conversation as plain text. */
  transcript(): string;
}

/** The section in which a person talks with the agent. */
export function createConversations(options: ConversationsOptions): Conversations {
  const { models, onBegun, onChanged } = options;
  const section = queryElement('#conversation', HTMLElement);
  const scroll = queryElement('#talk', HTMLElement);
  const composer = queryElement('#composer', HTMLFormElement);
  const question = queryElement('textarea', HTMLTextAreaElement, composer);
  const model = queryElement('select', HTMLSelectElement, composer);
  const send = queryElement('[data-label="send"]', HTMLButtonElement);
  const stop = queryElement('[data-label="stop"]', HTMLButtonElement);

  const known = new Map<string, Conversation>();
  let shown = open();

  function open(session?: Session): Conversation {
    const conversation = createConversation({
      session,
      chosenModel: () => model.value,
      onBegun(begun) {
        known.set(begun.id, conversation);
        if (conversation === shown) history.replaceState(null, '', `#/session/${begun.id}`);
        onBegun(begun);
      },
      onChanged: draw,
    });
    return conversation;
  }

  function draw(): void {
    if (scroll.firstElementChild !== shown.element) scroll.replaceChildren(shown.element);
    section.classList.toggle('fresh', shown.empty);
    send.hidden = shown.answering;
    stop.hidden = !shown.answering;
    send.disabled = models.length === 0 || question.value.trim() === '';
    onChanged();
  }

  model.append(
    ...models.map(({ id, name = id }) => createElement('option', { value: id, textContent: name })),
  );
  model.value = localStorage.getItem('model') ?? '';
  if (model.selectedIndex < 0) model.selectedIndex = 0;
  model.hidden = models.length === 0;
  model.onchange = () => localStorage.setItem('model', model.value);

  const noModels = queryElement('#no-models', HTMLElement);
  noModels.hidden = models.length > 0;
  const again = queryElement('button', HTMLButtonElement, noModels);
  again.hidden = globalThis.ravkGatewayStatus === undefined;
  again.onclick = async () => {
    again.disabled = true;
    // When there are some now, the app starts the agent anew, and this page with it.
    await globalThis.ravkGatewayStatus?.retry();
    again.disabled = false;
  };

  question.value = localStorage.getItem('draft') ?? '';
  question.oninput = () => {
    localStorage.setItem('draft', question.value);
    draw();
  };
  question.onkeydown = (event) => {
    // While an input method composes, Enter picks its word.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    composer.requestSubmit();
  };
  composer.onsubmit = (event) => {
    event.preventDefault();
    const text = question.value.trim();
    if (send.disabled || shown.answering) return;
    question.value = '';
    localStorage.removeItem('draft');
    shown.ask(text);
  };
  stop.onclick = () => {
    shown.stop();
    question.focus();
  };

  return {
    async show(id) {
      if (id === undefined) {
        if (!shown.empty) shown = open();
      } else {
        const unknown = { id, title: id, changed: 0, messages: [] };
        shown = known.get(id) ?? open((await agent.readSession(id)) ?? unknown);
        known.set(id, shown);
      }
      draw();
      question.focus();
    },
    title: () => shown.title,
    transcript: () =>
      [...shown.element.querySelectorAll('article')]
        .map(({ textContent }) => textContent)
        .join('\n\n'),
  };
}
