import type { CloudSpaceAttachment } from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import type { CloudSpace } from './channels.ts';
import { create, onceAtATime } from './dom.ts';
import { failureText } from './file-failures.ts';
import { sizeOf } from './files.ts';
import { createNotice } from './notice.ts';
import { createRows } from './rows.ts';
import { spoken, translate } from './texts.ts';

const REMOVE: Bilingual = { zh: '移除', en: 'Remove' };

interface Message {
  readonly channelId: string;
  readonly parentId?: string;
  readonly text: string;
  readonly files: readonly CloudSpaceAttachment[];
}

/** The line in which a person writes to the open channel, or thread, and adds files. */
export function createChannelWriter(
  space: CloudSpace,
  options: {
    readonly place: () =>
      | { readonly channelId: string; readonly rootId?: string | undefined }
      | undefined;
    readonly written: () => void;
  },
): HTMLElement {
  const { place, written } = options;
  /** Stays until the next try, whatever others write meanwhile. */
  const { notice, tell } = createNotice();
  const words = create('input', { name: 'message', autocomplete: 'off' });
  words.dataset.placeholder = 'writeToTeam';
  const attach = spoken('button', 'attach', { type: 'button', className: 'plain' });
  const send = spoken('button', 'send');
  const rows = createRows();
  const form = create('form', { className: 'writer' }, notice, rows.element, words, attach, send);
  translate(form);
  /** They belong to the channel for which they were uploaded. */
  let files: readonly CloudSpaceAttachment[] = [];
  let channelOfFiles: string | undefined;

  function keep(next: readonly CloudSpaceAttachment[]): void {
    files = next;
    rows.show(
      files.map((file) => ({
        id: file.id,
        title: file.fileName,
        about: sizeOf(file.size),
        acts: [{ text: REMOVE, act: () => keep(files.filter(({ id }) => id !== file.id)) }],
      })),
    );
  }

  attach.onclick = onceAtATime(async () => {
    const channelId = place()?.channelId;
    if (channelId === undefined) return;
    tell();
    if (channelId !== channelOfFiles) keep([]);
    channelOfFiles = channelId;
    for (const { token } of await space.pickAttachments()) {
      const answer = await space.uploadAttachment(channelId, token);
      if (answer.kind === 'ok') keep([...files, answer.value]);
      else tell(failureText(answer.kind));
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
        const back = leaving.splice(0);
        const texts = [...back.map(({ text }) => text), words.value];
        words.value = texts.filter((text) => text !== '').join(' ');
        const here = back.filter(({ channelId }) => channelId === channelOfFiles);
        keep([...here.flatMap((one) => one.files), ...files]);
        tell(failureText(answer.kind));
        return;
      }
      leaving.shift();
      written();
    }
  }

  form.onsubmit = (event) => {
    event.preventDefault();
    const here = place();
    if (!here) return;
    const { channelId, rootId } = here;
    const text = words.value.trim();
    const attached = channelId === channelOfFiles ? files : [];
    if (text === '' && attached.length === 0) return;
    const parent = rootId === undefined ? {} : { parentId: rootId };
    tell();
    words.value = '';
    keep([]);
    leaving.push({ channelId, text, files: attached, ...parent });
    if (leaving.length === 1) void sendAll();
  };
  return form;
}
