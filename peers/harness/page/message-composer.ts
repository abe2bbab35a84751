import type { CloudSpaceAttachment } from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import type { CloudSpaceBridge } from './channels.ts';
import { createElement, ignoreWhileBusy } from './dom.ts';
import { fileFailureText } from './file-failures.ts';
import { formatSize } from './files.ts';
import { createNotice } from './notice.ts';
import { createRows } from './rows.ts';
import { createTextElement, translate } from './texts.ts';

const REMOVE: Bilingual = { zh: '移除', en: 'Remove' };

interface Draft {
  readonly text: string;
  readonly files: readonly CloudSpaceAttachment[];
}

interface Message extends Draft {
  readonly channelId: string;
  readonly parentId?: string;
}

const EMPTY: Draft = { text: '', files: [] };

/** The line in which a person writes to the open channel, or thread, and adds files. */
export function createMessageComposer(
  space: CloudSpaceBridge,
  options: {
    readonly place: () =>
      | { readonly channelId: string; readonly rootId?: string | undefined }
      | undefined;
    readonly written: () => void;
  },
) {
  const { place, written } = options;
  /** Stays until the next try, whatever others write meanwhile. */
  const { notice, tell } = createNotice();
  const words = createElement('input', { name: 'message', autocomplete: 'off' });
  words.dataset.placeholder = 'writeToTeam';
  const attach = createTextElement('button', 'attach', { type: 'button', className: 'plain' });
  const send = createTextElement('button', 'send');
  const rows = createRows();
  const element = createElement(
    'form',
    { className: 'writer' },
    notice,
    rows.element,
    words,
    attach,
    send,
  );
  translate(element);
  /** By channel: what is meant for one never goes to another. */
  const drafts = new Map<string, Draft>();
  let here = '';

  function draftOf(channelId: string): Draft {
    const draft = drafts.get(channelId) ?? EMPTY;
    return channelId === here ? { ...draft, text: words.value } : draft;
  }

  function keep(channelId: string, draft: Draft): void {
    drafts.set(channelId, draft);
    if (channelId === here) show(draft);
  }

  function show({ text, files }: Draft): void {
    if (words.value !== text) words.value = text;
    const channelId = here;
    const remove = (id: string) => {
      const draft = draftOf(channelId);
      keep(channelId, { ...draft, files: draft.files.filter((file) => file.id !== id) });
    };
    rows.show(
      files.map(({ id, fileName, size }) => ({
        id,
        title: fileName,
        about: formatSize(size),
        acts: [{ text: REMOVE, act: () => remove(id) }],
      })),
    );
  }

  attach.onclick = ignoreWhileBusy(async () => {
    const channelId = here;
    if (channelId === '') return;
    tell();
    for (const { token } of await space.pickAttachments()) {
      const answer = await space.uploadAttachment(channelId, token);
      const draft = draftOf(channelId);
      if (answer.kind === 'ok')
        keep(channelId, { ...draft, files: [...draft.files, answer.value] });
      else tell(fileFailureText(answer.kind));
    }
  });

  /** Sent in their order. What could not be sent comes back, before what was typed since. */
  const leaving: Message[] = [];

  async function sendAll(): Promise<void> {
    for (let [message] = leaving; message; [message] = leaving) {
      const { files: attachments, ...rest } = message;
      const attachmentIds = attachments.map(({ id }) => id);
      // The app refuses what is too long, or has too many files.
      const answer = await space
        .send({ ...rest, attachmentIds })
        .catch(() => ({ kind: 'failed' }) as const);
      if (answer.kind !== 'ok') {
        for (const { channelId, text, files } of leaving.splice(0).toReversed()) {
          const since = draftOf(channelId);
          keep(channelId, {
            text: [text, since.text].filter((words) => words !== '').join(' '),
            files: [...files, ...since.files],
          });
        }
        tell(fileFailureText(answer.kind));
        return;
      }
      leaving.shift();
      written();
    }
  }

  element.onsubmit = (event) => {
    event.preventDefault();
    const { channelId, rootId } = place() ?? {};
    if (channelId === undefined) return;
    const { files } = draftOf(channelId);
    const text = words.value.trim();
    if (text === '' && files.length === 0) return;
    const parent = rootId === undefined ? {} : { parentId: rootId };
    tell();
    keep(channelId, EMPTY);
    leaving.push({ channelId, text, files, ...parent });
    if (leaving.length === 1) void sendAll();
  };

  return {
    element,
    /** The person is in another place now. */
    moved(): void {
      const next = place()?.channelId ?? '';
      if (next === here) return;
      drafts.set(here, draftOf(here));
      // What was written before there were any channels is for the first.
      const draft = draftOf(here === '' ? here : next);
      here = next;
      show(draft);
    },
  };
}
