import type { CloudSpaceAttachment } from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import type { CloudSpace } from './channels.ts';
import { create } from './dom.ts';
import { failureText } from './file-failures.ts';
import { sizeOf } from './files.ts';
import { createRows } from './rows.ts';
import { spoken, translate } from './texts.ts';

const REMOVE: Bilingual = { zh: '移除', en: 'Remove' };

/** The line in which a person writes to the open channel, or thread, and adds files. */
export function createChannelWriter(
  space: CloudSpace,
  options: {
    readonly place: () =>
      | { readonly channelId: string; readonly rootId?: string | undefined }
      | undefined;
    readonly written: () => void;
    readonly tell: (text?: Bilingual) => void;
  },
): HTMLElement {
  const { place, written, tell } = options;
  const words = create('input', { name: 'message', autocomplete: 'off' });
  words.dataset.placeholder = 'writeToTeam';
  const attach = spoken('button', 'attach', { type: 'button', className: 'plain' });
  const send = spoken('button', 'send');
  const rows = createRows();
  const form = create('form', { className: 'writer' }, rows.element, words, attach, send);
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

  attach.onclick = async () => {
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
  };

  form.onsubmit = async (event) => {
    event.preventDefault();
    const here = place();
    if (!here || send.disabled) return;
    const { channelId, rootId } = here;
    const text = words.value.trim();
    const attachmentIds = channelId === channelOfFiles ? files.map(({ id }) => id) : [];
    if (text === '' && attachmentIds.length === 0) return;
    const parent = rootId === undefined ? {} : { parentId: rootId };
    send.disabled = true;
    // The app refuses what is too long, or has too many files.
    const answer = await space
      .send({ channelId, text, attachmentIds, ...parent })
      .catch(() => ({ kind: 'failed' }) as const);
    send.disabled = false;
    if (answer.kind !== 'ok') {
      tell(failureText(answer.kind));
      return;
    }
    words.value = '';
    keep([]);
    written();
  };
  return form;
}
