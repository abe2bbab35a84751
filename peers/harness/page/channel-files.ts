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
  toAgent: { zh: '交给智能体', en: 'Give to the agent' },
  revealed: { zh: '已在文件夹中显示', en: 'Shown in its folder' },
} as const satisfies Record<string, Bilingual>;

/** The files of a message. Pictures are seen at once. */
export function createChannelFiles(
  space: CloudSpaceBridge,
  attachments: readonly CloudSpaceAttachment[],
): readonly HTMLElement[] {
  const rows = createRows();
  const states = new Map<string, Bilingual>();

  function tell(id: string, state?: Bilingual): void {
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
        acts: [
          { text: TEXTS.open, act: () => open(id, fileName) },
          { text: TEXTS.toAgent, act: () => giveToAgent(id, fileName) },
        ],
      })),
    );
  }

  async function open(id: string, fileName: string): Promise<void> {
    const answer = await space.openAttachment(id, fileName);
    if (answer.kind !== 'ok') tell(id, fileFailureText(answer.kind));
    else tell(id, answer.value.action === 'revealed' ? TEXTS.revealed : undefined);
  }

  async function giveToAgent(id: string, fileName: string): Promise<void> {
    const attachment = { id, fileName };
    const request = { workspaceId: WORKSPACE_ID, attachments: [attachment] };
    const answer = await space.downloadToWorkspace(request);
    const [file] = answer.kind === 'ok' ? answer.files : [];
    if (file?.status === 'ok') {
      const path = file.relativePath;
      tell(id, { zh: `智能体可以在 ${path} 找到它`, en: `The agent finds it as ${path}` });
    } else tell(id, fileFailureText(file?.status ?? answer.kind));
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
  const answer = await space.previewAttachment(id);
  if (answer.kind !== 'ok') return;
  const { bytes, mimeType } = answer.value;
  const address = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: mimeType }));
  picture.src = address;
  picture.onload = () => URL.revokeObjectURL(address);
  picture.hidden = false;
}
