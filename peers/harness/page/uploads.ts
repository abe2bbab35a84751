import type { Bilingual } from '../../../src/common/language.ts';
import type { UploadEntryView, UploadStatus } from '../../../src/library/records.ts';
import { fileFailureText } from './file-failures.ts';
import type { MyFilesBridge, TeamSpaceBridge } from './files.ts';
import { createRows, type Row } from './rows.ts';
import { createTextElement } from './texts.ts';

const TEXTS = {
  retry: { zh: '重试', en: 'Try again' },
  dismiss: { zh: '移除', en: 'Dismiss' },
  clear: { zh: '清除上传记录', en: 'Clear finished uploads' },
  update: { zh: '更新原有文件', en: 'Update the existing file' },
  keepBoth: { zh: '另存为新文件', en: 'Save as a new file' },
  cancel: { zh: '取消', en: 'Cancel' },
} as const satisfies Record<string, Bilingual>;

const STATES: Readonly<Record<Exclude<UploadStatus, 'failed'>, Bilingual>> = {
  queued: { zh: '等待上传', en: 'Waiting' },
  preparing: { zh: '正在准备…', en: 'Preparing…' },
  uploading: { zh: '正在上传…', en: 'Uploading…' },
  completing: { zh: '即将完成…', en: 'Finishing…' },
  done: { zh: '已上传', en: 'Uploaded' },
  skipped: { zh: '已有相同的文件', en: 'Already there' },
  'awaiting-choice': {
    zh: '已有同名文件，要怎么处理？',
    en: 'A file with this name already exists. What do you want to do?',
  },
};

/**
 * Shows the uploads and their results. Only Team Space lets the user choose what to do about a
 * name.
 */
export function createUploads(
  { uploads, onUploads, retryUpload, dismissUpload }: MyFilesBridge,
  choose?: TeamSpaceBridge['chooseUpload'],
): readonly HTMLElement[] {
  const rows = createRows();
  rows.element.ariaLive = 'polite';
  const clear = createTextElement('button', TEXTS.clear, {
    type: 'button',
    className: 'link',
    hidden: true,
  });
  /** The uploads that the app cannot try again. */
  const notRetryable = new Set<string>();

  async function retry(id: string): Promise<void> {
    if (await retryUpload(id)) return;
    notRetryable.add(id);
    show(await uploads());
  }

  function toRow(upload: UploadEntryView): Row {
    const { id, name, status, failure = 'failed' } = upload;
    const state = status === 'failed' ? fileFailureText(failure) : STATES[status];
    return { id, title: name, state, actions: actionsOf(upload) };
  }

  function actionsOf({ id, status, candidates = [] }: UploadEntryView): Row['actions'] {
    const dismiss = { text: TEXTS.dismiss, act: () => void dismissUpload(id) };
    const [first] = candidates;
    if (status === 'failed' && !notRetryable.has(id)) {
      return [{ text: TEXTS.retry, act: () => void retry(id) }, dismiss];
    }
    if (['failed', 'done', 'skipped'].includes(status)) return [dismiss];
    if (status !== 'awaiting-choice' || !choose || !first) return [];
    return [
      { text: TEXTS.update, act: () => void choose(id, 'update', first.id) },
      { text: TEXTS.keepBoth, act: () => void choose(id, 'new') },
      { text: TEXTS.cancel, act: () => void choose(id, 'cancel') },
    ];
  }

  function show({ uploads }: Awaited<ReturnType<MyFilesBridge['uploads']>>): void {
    rows.show(uploads.map(toRow));
    const uploaded = uploads.filter(({ status }) => status === 'done');
    clear.hidden = uploaded.length < 2;
    clear.onclick = () => uploaded.forEach(({ id }) => void dismissUpload(id));
  }
  onUploads(show);
  void uploads().then(show);
  return [clear, rows.element];
}
