import type { CloudSpaceChannel, SessionFile } from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import { type CloudSpaceBridge, openChannel } from './channels.ts';
import { fileFailureText } from './file-failures.ts';
import { formatSize } from './files.ts';
import { createRows } from './rows.ts';

/**
 * Shows the files that a reply names below it, with a button that shares them in the channel that
 * was open last when the reply arrived.
 */
export async function showReplyFiles(
  reply: HTMLElement,
  session: string,
  text: string,
): Promise<void> {
  const space = globalThis.ravkCloudSpace;
  const files = (await space?.shareFiles(session, text).catch(() => [])) ?? [];
  if (!space || files.length === 0) return;
  const rows = createRows();
  const states = new Map<string, Bilingual>();
  const channel = openChannel();
  const share: Bilingual = channel
    ? { zh: `分享到 #${channel.name}`, en: `Share in #${channel.name}` }
    : { zh: '分享到频道', en: 'Share in the channel' };

  const draw = () =>
    rows.show(
      files.map((file) => ({
        id: file.path,
        title: file.path,
        about: formatSize(file.size),
        state: states.get(file.path),
        actions: [{ text: share, act: () => send(file) }],
      })),
    );

  const send = async (file: SessionFile) => {
    states.set(file.path, await shareFile(space, channel ?? openChannel(), session, file));
    draw();
  };

  draw();
  reply.after(rows.element);
}

/** Returns the result as a text for the user. */
async function shareFile(
  space: CloudSpaceBridge,
  channel: CloudSpaceChannel | undefined,
  session: string,
  { path, fileName }: SessionFile,
): Promise<Bilingual> {
  if (!channel)
    return {
      zh: '请先打开一个频道，然后再分享。',
      en: 'Open a channel first, then share the file.',
    };
  const uploaded = await space.uploadSessionFile(channel.id, session, path);
  if (uploaded.kind !== 'ok') return fileFailureText(uploaded.kind);
  const message = { channelId: channel.id, text: fileName, attachmentIds: [uploaded.value.id] };
  const sent = await space.send(message);
  if (sent.kind !== 'ok') return fileFailureText(sent.kind);
  return { zh: `已分享到 #${channel.name}`, en: `Shared in #${channel.name}` };
}
