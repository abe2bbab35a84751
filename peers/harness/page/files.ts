import type { Bilingual } from '../../../src/common/language.ts';
import type { createMyFilesBridge, createTeamSpaceBridge } from '../../../src/library/page.ts';
import type { MyFileNode } from '../../../src/library/records.ts';
import { createElement, ignoreWhileBusy } from './dom.ts';
import { fileFailureText } from './file-failures.ts';
import { createNotice } from './notice.ts';
import { createRows, type Row } from './rows.ts';
import type { Section } from './sections.ts';
import { showText } from './text-dialog.ts';
import { createTextElement } from './texts.ts';
import { createUploads } from './uploads.ts';

declare global {
  var ravkMyFiles: MyFilesBridge | undefined;
  var ravkTeamSpace: TeamSpaceBridge | undefined;
}

export type MyFilesBridge = ReturnType<typeof createMyFilesBridge>;
export type TeamSpaceBridge = ReturnType<typeof createTeamSpaceBridge>;

const TEXTS = {
  title: { zh: '文件', en: 'Files' },
  myFiles: { zh: '我的资料', en: 'My Files' },
  teamSpace: { zh: '团队空间', en: 'Team Space' },
  toMyFiles: { zh: '上传到我的资料', en: 'Upload to My Files' },
  toTeamSpace: { zh: '上传到团队空间', en: 'Upload to Team Space' },
  about: {
    zh: '智能体可以使用“我的资料”。文件也可以拖到上传按钮上。',
    en: 'Your agent can use My Files. You can also drop files on the upload buttons.',
  },
  refresh: { zh: '刷新', en: 'Refresh' },
  empty: { zh: '这里还没有文件。', en: 'There are no files here yet.' },
  save: { zh: '保存', en: 'Save' },
  saved: { zh: '已保存。', en: 'Saved.' },
  noPreview: { zh: '这种文件不能在这里查看。', en: 'This kind of file cannot be shown here.' },
} as const satisfies Record<string, Bilingual>;

/** A person would search for more. */
const SHOWN_FILES = 200;
const PREVIEW_BYTES = 64 * 1024;

/** The cloud files of the person and of their team. */
export const files: Section = {
  name: 'files',
  title: TEXTS.title,
  icon: 'M3 6a2 2 0 0 1 2-2h3l2 2h5a2 2 0 0 1 2 2v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
  open() {
    const { ravkMyFiles, ravkTeamSpace } = globalThis;
    if (!ravkMyFiles || !ravkTeamSpace) return undefined;
    const own = openSpace(ravkMyFiles, TEXTS.toMyFiles);
    const team = openSpace(ravkTeamSpace, TEXTS.toTeamSpace, ravkTeamSpace.chooseUpload);
    const again = createTextElement('button', TEXTS.refresh, { type: 'button', className: 'link' });
    const refresh = () => Promise.all([own.refresh(), team.refresh()]);
    again.onclick = refresh;
    // Nobody tells the page what colleagues have brought.
    addEventListener('hashchange', () => {
      if (location.hash === `#/${files.name}`) void refresh();
    });
    return [
      createElement(
        'p',
        { className: 'quiet' },
        createTextElement('span', TEXTS.about),
        ' ',
        again,
      ),
      createTextElement('h2', TEXTS.myFiles),
      ...own.content,
      createTextElement('h2', TEXTS.teamSpace),
      ...team.content,
    ];
  },
};

function openSpace(
  space: MyFilesBridge,
  uploadText: Bilingual,
  choose?: TeamSpaceBridge['chooseUpload'],
) {
  const rows = createRows();
  /** What the list itself has to say. It is drawn anew with every upload, and an act's notice stays. */
  const state = createNotice();
  const { notice, tell, run } = createNotice();

  async function refresh(): Promise<void> {
    const answer = await state.run(space.list());
    if (!answer) return;
    const nodes = 'listing' in answer ? (answer.listing?.nodes ?? []) : [];
    const found = nodes.filter(({ kind }) => kind === 'file').slice(0, SHOWN_FILES);
    const folders = new Map(nodes.map(({ id, name }) => [id, name]));
    rows.show(found.map((file) => toRow(file, folders.get(file.parentId ?? ''))));
    if (answer.kind !== 'live') state.tell(fileFailureText(answer.kind));
    else if (found.length === 0) state.tell(TEXTS.empty);
  }

  /** Somebody may have changed the file since it was listed. Then the next click finds it. */
  async function explain(failure: string): Promise<void> {
    await refresh();
    tell(fileFailureText(failure));
  }

  const toRow = (file: MyFileNode, folder: string | undefined): Row => ({
    id: file.id,
    title: file.name,
    about: [folder, formatSize(file.byteSize)].filter(Boolean).join(' · '),
    open: () => preview(file),
    acts: [{ text: TEXTS.save, act: () => save(file) }],
  });

  async function preview({ id, name }: MyFileNode): Promise<void> {
    const answer = await run(space.read(id, PREVIEW_BYTES, 'head'));
    if (!answer) return;
    if (answer.kind !== 'ok') await explain(answer.kind);
    else if (answer.bytes.includes(0)) tell(TEXTS.noPreview);
    else showText(name, new TextDecoder().decode(answer.bytes));
  }

  async function save({ id }: MyFileNode): Promise<void> {
    const answer = await run(space.download(id));
    if (answer?.kind === 'ok') tell(TEXTS.saved);
    else if (answer && answer.kind !== 'cancelled') await explain(answer.kind);
  }

  async function bring(dropped: Iterable<object>): Promise<void> {
    const { skipped = 0 } = (await run(space.uploadDropped(dropped))) ?? {};
    if (skipped === 0) return;
    tell({
      zh: `有 ${skipped} 项隐藏文件或工具文件没有上传。`,
      en: `Left out: ${skipped} that are hidden, or belong to a tool.`,
    });
  }

  const upload = createTextElement('button', uploadText, { type: 'button', className: 'plain' });
  upload.onclick = ignoreWhileBusy(() => run(space.uploadPick()));
  upload.ondragover = (event) => event.preventDefault();
  upload.ondrop = (event) => {
    event.preventDefault();
    void bring(event.dataTransfer?.files ?? []);
  };
  space.onChanged(refresh);
  void refresh();
  return {
    refresh,
    content: [upload, ...createUploads(space, choose), notice, state.notice, rows.element],
  };
}

export function formatSize(byteSize: number | null): string {
  if (byteSize === null) return '';
  if (byteSize < 1000) return `${byteSize} B`;
  const [unit, size] = byteSize < 1e6 ? ['KB', byteSize / 1e3] : ['MB', byteSize / 1e6];
  return `${size.toFixed(size < 10 ? 1 : 0)} ${unit}`;
}
