import type { Bilingual } from '../../../src/common/language.ts';
import type { CloudSpaceBridge } from './channels.ts';
import { createElement, ignoreWhileBusy } from './dom.ts';
import { fileFailureText } from './file-failures.ts';
import { formatSize } from './files.ts';
import { createNotice } from './notice.ts';
import { createRows } from './rows.ts';
import { createTextElement, translate } from './texts.ts';

const REMOVE: Bilingual = { zh: '移除', en: 'Remove' };
const UPLOADING: Bilingual = { zh: '正在上传…', en: 'Uploading…' };

interface DraftFile {
  /** ID of the attachment, or of the upload until it is complete. */
  readonly id: string;
  readonly fileName: string;
  readonly size: number;
  readonly isUploading?: boolean;
}

interface Draft {
  readonly text: string;
  readonly files: readonly DraftFile[];
}

interface Message extends Draft {
  readonly channelId: string;
  readonly parentId?: string;
}

const EMPTY: Draft = { text: '', files: [] };

/** Creates the line in which the user writes to the open channel or thread, and attaches files. */
export function createMessageComposer(
  space: CloudSpaceBridge,
  options: {
    readonly view: () =>
      | { readonly channelId: string; readonly rootId?: string | undefined }
      | undefined;
    readonly onSent: () => void;
  },
) {
  const { view, onSent } = options;
  /** Stays until the next message is sent, also when new messages arrive. */
  const { notice, showNotice } = createNotice();
  const input = createElement('input', { name: 'message', autocomplete: 'off' });
  input.dataset.placeholder = 'writeToTeam';
  const attach = createTextElement('button', 'attach', { type: 'button', className: 'plain' });
  const send = createTextElement('button', 'send');
  const rows = createRows();
  const element = createElement(
    'form',
    { className: 'message-composer' },
    notice,
    rows.element,
    input,
    attach,
    send,
  );
  translate(element);
  /** Kept by the ID of the channel or thread, so that a message never goes to a different one. */
  const drafts = new Map<string, Draft>();
  let shownId = '';

  function draftOf(id: string): Draft {
    const draft = drafts.get(id) ?? EMPTY;
    return id === shownId ? { ...draft, text: input.value } : draft;
  }

  function keep(id: string, draft: Draft): void {
    drafts.set(id, draft);
    if (id === shownId) show(draft);
  }

  function show({ text, files }: Draft): void {
    if (input.value !== text) input.value = text;
    // Also stops the Enter key.
    send.disabled = files.some(({ isUploading }) => isUploading);
    const draftId = shownId;
    const remove = (id: string) => {
      const draft = draftOf(draftId);
      keep(draftId, { ...draft, files: draft.files.filter((file) => file.id !== id) });
    };
    rows.show(
      files.map(({ id, fileName, size, isUploading }) => ({
        id,
        title: fileName,
        about: formatSize(size),
        state: isUploading ? UPLOADING : undefined,
        actions: [{ text: REMOVE, act: () => remove(id) }],
      })),
    );
  }

  attach.onclick = ignoreWhileBusy(async () => {
    const { channelId } = view() ?? {};
    if (channelId === undefined) return;
    const draftId = shownId;
    showNotice();
    const picked = await space.pickAttachments();
    const uploads = picked.map((file) => ({ ...file, id: file.token, isUploading: true }));
    const draft = draftOf(draftId);
    keep(draftId, { ...draft, files: [...draft.files, ...uploads] });
    void upload(uploads, channelId, draftId);
  });

  async function upload(
    uploads: readonly DraftFile[],
    channelId: string,
    draftId: string,
  ): Promise<void> {
    for (const { id } of uploads) {
      const response = await space.uploadAttachment(channelId, id);
      const draft = draftOf(draftId);
      const index = draft.files.findIndex((file) => file.id === id);
      // The user has removed the file meanwhile.
      if (index < 0) continue;
      const uploaded = response.kind === 'ok' ? [response.value] : [];
      keep(draftId, { ...draft, files: draft.files.toSpliced(index, 1, ...uploaded) });
      if (response.kind !== 'ok') showNotice(fileFailureText(response.kind));
    }
  }

  /**
   * Messages are sent in order. A message that fails returns to the draft, before the text typed
   * since.
   */
  const queue: Message[] = [];

  async function sendAll(): Promise<void> {
    for (let [message] = queue; message; [message] = queue) {
      const { files: attachments, ...rest } = message;
      const attachmentIds = attachments.map(({ id }) => id);
      // The app rejects a message that is too long, or has too many files.
      const response = await space
        .send({ ...rest, attachmentIds })
        .catch(() => ({ kind: 'failed' }) as const);
      if (response.kind !== 'ok') {
        for (const { channelId, parentId, text, files } of queue.splice(0).toReversed()) {
          const id = parentId ?? channelId;
          const since = draftOf(id);
          keep(id, {
            text: [text, since.text].filter((part) => part !== '').join(' '),
            files: [...files, ...since.files],
          });
        }
        showNotice(fileFailureText(response.kind));
        return;
      }
      queue.shift();
      onSent();
    }
  }

  element.onsubmit = (event) => {
    event.preventDefault();
    const { channelId, rootId } = view() ?? {};
    if (channelId === undefined) return;
    const { files } = draftOf(shownId);
    const text = input.value.trim();
    if (text === '' && files.length === 0) return;
    const parent = rootId === undefined ? {} : { parentId: rootId };
    showNotice();
    keep(shownId, EMPTY);
    queue.push({ channelId, text, files, ...parent });
    if (queue.length === 1) void sendAll();
  };

  return {
    element,
    focus: () => input.focus(),
    /** Call when the user has gone to another channel or thread. */
    follow(): void {
      const { channelId = '', rootId: next = channelId } = view() ?? {};
      if (next === shownId) return;
      drafts.set(shownId, draftOf(shownId));
      // A text that was typed before the channels were loaded belongs to the first one.
      const draft = draftOf(shownId === '' ? shownId : next);
      shownId = next;
      show(draft);
    },
  };
}
