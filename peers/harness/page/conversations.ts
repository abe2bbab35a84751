import { agent } from './agent.ts';
import { type Conversation, createConversation } from './conversation.ts';
import { createElement, queryElement } from './dom.ts';
import { drafts } from './drafts.ts';
import { EXAMPLE_QUESTIONS } from './example-questions.ts';
import type { Model, Session, SessionTitle, SharedAssistant } from './protocol.ts';
import { createTextElement, setLiteralText, setTranslatedText } from './texts.ts';

export interface ConversationsOptions {
  readonly models: readonly Model[];
  readonly onStarted: (session: SessionTitle) => void;
  readonly onChanged: () => void;
}

export interface Conversations {
  /** Shows the session, or a new conversation if there is none, with the assistant if given. */
  show(ids: { readonly session?: string; readonly assistant?: string }): Promise<void>;
  /**
   * Returns the title of the shown conversation, with its assistant. Empty until the first
   * question.
   */
  title(): string;
  /** Returns the shown conversation as plain text. */
  transcript(): string;
}

/** Opens the section in which the user talks with the agent. */
export function createConversations(options: ConversationsOptions): Conversations {
  const { models, onStarted, onChanged } = options;
  const section = queryElement('#conversation', HTMLElement);
  const scroll = queryElement('#talk', HTMLElement);
  const composer = queryElement('#composer', HTMLFormElement);
  const question = queryElement('textarea', HTMLTextAreaElement, composer);
  const model = queryElement('select', HTMLSelectElement, composer);
  const send = queryElement('[data-label="send"]', HTMLButtonElement);
  const stop = queryElement('[data-label="stop"]', HTMLButtonElement);
  const exampleQuestions = queryElement('#example-questions', HTMLElement);

  const known = new Map<string, Conversation>();
  let shown = open();
  /** The address of the shown conversation, which its draft is kept by. */
  let address = '';

  function open(session?: Session, assistant?: string): Conversation {
    const conversation = createConversation({
      session,
      assistant,
      chosenModel: () => model.value,
      onStarted(started) {
        known.set(started.id, conversation);
        if (conversation === shown) {
          drafts.save(address, '');
          address = `#/session/${started.id}`;
          drafts.save(address, question.value);
          history.replaceState(null, '', address);
          tellAgent();
        }
        onStarted(started);
      },
      onChanged: draw,
    });
    return conversation;
  }

  function draw(): void {
    if (scroll.firstElementChild !== shown.element) scroll.replaceChildren(shown.element);
    section.classList.toggle('fresh', shown.isEmpty);
    send.hidden = shown.isAnswering;
    stop.hidden = !shown.isAnswering;
    send.disabled = models.length === 0 || question.value.trim() === '';
    onChanged();
  }

  function tellAgent(): void {
    agent.showSession(shown.session?.id).catch(() => {});
  }

  function stopReply(): void {
    shown.stop();
    question.focus();
  }

  model.append(
    ...models.map(({ id, name = id }) => createElement('option', { value: id, textContent: name })),
  );
  model.value = localStorage.getItem('model') ?? '';
  if (model.selectedIndex < 0) model.selectedIndex = 0;
  model.hidden = models.length === 0;
  model.onchange = () => localStorage.setItem('model', model.value);
  showMissingModels(models.length === 0);

  exampleQuestions.append(
    ...EXAMPLE_QUESTIONS.map((text) => {
      const button = createTextElement('button', text, { type: 'button' });
      button.disabled = models.length === 0;
      button.onclick = () => {
        question.focus();
        shown.ask(button.textContent ?? '');
      };
      return createElement('li', {}, button);
    }),
  );

  question.oninput = () => {
    drafts.save(address, question.value);
    draw();
  };
  question.onkeydown = (event) => {
    // During input method composition, Enter accepts a word.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    composer.requestSubmit();
  };
  // The empty parts of the box belong to its text field.
  composer.onmousedown = (event) => {
    if (event.target !== composer) return;
    event.preventDefault();
    question.focus();
  };
  composer.onsubmit = (event) => {
    event.preventDefault();
    const text = question.value.trim();
    if (send.disabled || shown.isAnswering) return;
    question.value = '';
    drafts.save(address, '');
    shown.ask(text);
  };
  stop.onclick = stopReply;
  addEventListener('keydown', ({ key, isComposing }) => {
    if (key !== 'Escape' || isComposing || !shown.isAnswering) return;
    // Escape closes an open dialog first.
    if (section.checkVisibility() && !document.querySelector('dialog[open]')) stopReply();
  });

  return {
    async show({ session: id, assistant }) {
      const wanted = location.hash;
      if (id === undefined) {
        if (!shown.isEmpty || address !== wanted) shown = open(undefined, assistant);
        void greet(assistant);
      } else {
        const unknown = { id, title: id, changed: 0, messages: [] };
        const conversation = known.get(id) ?? open((await agent.readSession(id)) ?? unknown);
        known.set(id, conversation);
        // The user may have gone on to another one meanwhile.
        if (location.hash !== wanted) return;
        shown = conversation;
      }
      address = wanted;
      question.value = drafts.read(address);
      tellAgent();
      draw();
      question.focus();
    },
    title() {
      const { title = '', assistant } = shown.session ?? {};
      return assistant ? `${assistant.name} · ${title}` : title;
    },
    transcript: () =>
      [...shown.element.querySelectorAll('article')]
        .map(({ textContent }) => textContent)
        .join('\n\n'),
  };
}

/**
 * Explains why nothing can be asked. The app restarts the agent, and this page, when it has models.
 */
function showMissingModels(areMissing: boolean): void {
  const notice = queryElement('#no-models', HTMLElement);
  const again = queryElement('button', HTMLButtonElement, notice);
  notice.hidden = !areMissing;
  again.hidden = globalThis.ravkGatewayStatus === undefined;
  again.onclick = async () => {
    again.disabled = true;
    await globalThis.ravkGatewayStatus?.retry();
    again.disabled = false;
  };
}

/** Greets the user above the first question, or introduces the assistant that they have chosen. */
async function greet(id: string | undefined): Promise<void> {
  const title = queryElement('#greeting h2', HTMLElement);
  const about = queryElement('#assistant-about', HTMLElement);
  const assistant = id === undefined ? undefined : await findAssistant(id);
  queryElement('#example-questions', HTMLElement).hidden = assistant !== undefined;
  about.hidden = assistant === undefined;
  about.textContent = assistant?.description || assistant?.instructions || '';
  if (assistant) setLiteralText(title, assistant.name);
  else setTranslatedText(title, 'greeting');
}

async function findAssistant(id: string): Promise<SharedAssistant | undefined> {
  const { shared, personal } = await agent.assistants();
  return [...shared, ...personal].find((assistant) => assistant.id === id);
}
