import type { CloudSpaceAttachment } from '../../../src/cloud-space/records.ts';
import type { Bilingual } from '../../../src/common/language.ts';
import type { CloudSpaceBridge } from './channels.ts';
import { createElement } from './dom.ts';
import { fileFailureText } from './file-failures.ts';
import { formatSize } from './files.ts';
import { WORKSPACE_ID } from './protocol.ts';
import { createRows } from './rows.ts';

const TEXTS = {
  open: { zh: '打开', en: 'Open' },
  toAgent: { zh: '交给智能体', en: 'Give to agent' },
  revealed: { zh: '已在文件夹中显示', en: 'Shown in its folder' },
} as const satisfies Record<string, Bilingual>;

/** Shows the files of a message, pictures with a preview. */
export function createChannelFiles(
  space: CloudSpaceBridge,
  attachments: readonly CloudSpaceAttachment[],
): readonly HTMLElement[] {
  const rows = createRows();
  const states = new Map<string, Bilingual>();

  function setState(id: string, state?: Bilingual): void {
    if (state) states.set(id, state);
    else states.delete(id);
    draw();
  }

  function draw(): void {
    rows.show(
      attachments.map(({ id, fileName, size }) => ({
        id,
        title: fileName,
        about: formatSize(size),
        state: states.get(id),
        actions: [
          { text: TEXTS.open, act: () => open(id, fileName) },
          { text: TEXTS.toAgent, act: () => giveToAgent(id, fileName) },
        ],
      })),
    );
  }

  async function open(id: string, fileName: string): Promise<void> {
    const response = await space.openAttachment(id, fileName);
    if (response.kind !== 'ok') setState(id, fileFailureText(response.kind));
    else setState(id, response.value.action === 'revealed' ? TEXTS.revealed : undefined);
  }

  async function giveToAgent(id: string, fileName: string): Promise<void> {
    const attachment = { id, fileName };
    const request = { workspaceId: WORKSPACE_ID, attachments: [attachment] };
    const response = await space.downloadToWorkspace(request);
    const [file] = response.kind === 'ok' ? response.files : [];
    if (file?.status === 'ok') {
      const path = file.relativePath;
      setState(id, { zh: `智能体可以在 ${path} 找到它`, en: `The agent can find it at ${path}` });
    } else setState(id, fileFailureText(file?.status ?? response.kind));
  }

  draw();
  const pictures = attachments
    .filter(({ mimeType }) => mimeType.startsWith('image/'))
    .map(({ id, fileName }) => {
      const picture = createElement('img', { alt: fileName, hidden: true });
      void show(space, id, picture);
      return picture;
    });
  return [...pictures, rows.element];
}

async function show(space: CloudSpaceBridge, id: string, picture: HTMLImageElement): Promise<void> {
  const response = await space.previewAttachment(id);
  if (response.kind !== 'ok') return;
  const { bytes, mimeType } = response.value;
  const address = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: mimeType }));
  picture.src = address;
  picture.onload = () => URL.revokeObjectURL(address);
  picture.hidden = false;
}
