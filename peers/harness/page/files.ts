import type { Bilingual } from '../../../src/common/language.ts';
import type { createMyFilesBridge, createTeamSpaceBridge } from '../../../src/library/page.ts';
import type { MyFileNode } from '../../../src/library/records.ts';
import { ignoreWhileBusy } from './dom.ts';
import { fileFailureText, listFailureText } from './file-failures.ts';
import { createGroup } from './group.ts';
import { createIntroduction } from './introduction.ts';
import { createNotice } from './notice.ts';
import { createMainRows, type Row } from './rows.ts';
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
    zh: '智能体可以使用「我的资料」中的文件。也可以把文件拖到这里上传。',
    en: 'Your agent can use the files in My Files. Drop files on a list to upload them.',
  },
  empty: { zh: '这里还没有文件。', en: 'There are no files here yet.' },
  save: { zh: '下载', en: 'Download' },
  saved: { zh: '已下载。', en: 'Downloaded.' },
  noPreview: { zh: '无法预览这种文件。', en: 'This kind of file cannot be previewed.' },
} as const satisfies Record<string, Bilingual>;

/** Limit for the number of rows, because more would be slow to draw. */
const SHOWN_FILES = 200;
const PREVIEW_BYTES = 64 * 1024;

/** The cloud files of the user and of their team. */
export const files: Section = {
  name: 'files',
  title: TEXTS.title,
  icon: 'M3 6a2 2 0 0 1 2-2h3l2 2h5a2 2 0 0 1 2 2v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
  open() {
    const { ravkMyFiles, ravkTeamSpace } = globalThis;
    if (!ravkMyFiles || !ravkTeamSpace) return undefined;
    const own = openSpace(ravkMyFiles, { title: TEXTS.myFiles, upload: TEXTS.toMyFiles });
    const team = openSpace(ravkTeamSpace, {
      title: TEXTS.teamSpace,
      upload: TEXTS.toTeamSpace,
      choose: ravkTeamSpace.chooseUpload,
    });
    const refresh = () => Promise.all([own.refresh(), team.refresh()]);
    // The app does not push colleagues' changes to the page.
    addEventListener('hashchange', () => {
      if (location.hash === `#/${files.name}`) void refresh();
    });
    return [createIntroduction(TEXTS.about, refresh), own.element, team.element];
  },
};

interface SpaceOptions {
  readonly title: Bilingual;
  readonly upload: Bilingual;
  readonly choose?: TeamSpaceBridge['chooseUpload'];
}

function openSpace(space: MyFilesBridge, { title, upload, choose }: SpaceOptions) {
  const rows = createMainRows(TEXTS.empty);
  /** Shows why the list is outdated. Changes with every refresh, unlike the notice of an action. */
  const state = createNotice();
  const { notice, showNotice, run } = createNotice();

  async function refresh(): Promise<void> {
    const result = await state.run(space.list());
    if (!result) return rows.fail();
    const nodes = 'listing' in result ? (result.listing?.nodes ?? []) : [];
    const found = nodes.filter(({ kind }) => kind === 'file').slice(0, SHOWN_FILES);
    const folders = new Map(nodes.map(({ id, name }) => [id, name]));
    if (result.kind !== 'live') state.showNotice(listFailureText(result.kind));
    if (result.kind !== 'live' && found.length === 0) return rows.fail();
    rows.show(found.map((file) => toRow(file, folders.get(file.parentId ?? ''))));
  }

  /** Refreshes the list, because the file may have changed since it was read. */
  async function explain(failure: string): Promise<void> {
    await refresh();
    showNotice(fileFailureText(failure));
  }

  const toRow = (file: MyFileNode, folder: string | undefined): Row => ({
    id: file.id,
    title: file.name,
    about: [folder, formatSize(file.byteSize)].filter(Boolean).join(' · '),
    open: () => preview(file),
    actions: [{ text: TEXTS.save, act: () => save(file) }],
  });

  async function preview({ id, name }: MyFileNode): Promise<void> {
    const result = await run(space.read(id, PREVIEW_BYTES, 'head'));
    if (!result) return;
    if (result.kind !== 'ok') await explain(result.kind);
    else if (result.bytes.includes(0)) showNotice(TEXTS.noPreview);
    else showText(name, new TextDecoder().decode(result.bytes));
  }

  async function save({ id }: MyFileNode): Promise<void> {
    const result = await run(space.download(id));
    if (result?.kind === 'ok') showNotice(TEXTS.saved);
    else if (result && result.kind !== 'cancelled') await explain(result.kind);
  }

  async function uploadDropped(dropped: Iterable<object>): Promise<void> {
    const { skipped = 0 } = (await run(space.uploadDropped(dropped))) ?? {};
    if (skipped === 0) return;
    showNotice({
      zh: `有 ${skipped} 项隐藏文件或系统文件没有上传。`,
      en: `Hidden or system files that were not uploaded: ${skipped}.`,
    });
  }

  const button = createTextElement('button', upload, { type: 'button', className: 'plain' });
  button.onclick = ignoreWhileBusy(() => run(space.uploadPick()));
  const element = createGroup(
    title,
    [button],
    ...createUploads(space, choose),
    notice,
    state.notice,
    rows.element,
  );
  element.ondragover = (event) => event.preventDefault();
  element.ondrop = (event) => {
    event.preventDefault();
    void uploadDropped(event.dataTransfer?.files ?? []);
  };
  space.onChanged(refresh);
  void refresh();
  return { refresh, element };
}

export function formatSize(byteSize: number | null): string {
  if (byteSize === null) return '';
  if (byteSize < 1000) return `${byteSize} B`;
  const [unit, size] = byteSize < 1e6 ? ['KB', byteSize / 1e3] : ['MB', byteSize / 1e6];
  return `${size.toFixed(size < 10 ? 1 : 0)} ${unit}`;
}
