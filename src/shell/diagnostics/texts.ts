import { type Bilingual, fillIn, type Language, textsIn } from '../../common/language.ts';
import type { ActionOutcome } from '../page-api.ts';
import type { DiagnosticsProblem } from './archive-file.ts';
import type { DiagnosticsExportResult } from './exporter.ts';

const outcomeTexts = {
  saved: { zh: '诊断信息已保存到：{path}', en: 'Diagnostics saved to: {path}' },
  failed: {
    zh: '诊断信息没有导出成功：{reason}',
    en: 'Diagnostics were not exported: {reason}',
  },
  file: { zh: '无法保存「{name}」，{reason}', en: 'could not save "{name}". {reason}' },
  code: { zh: '（{code}）', en: ' ({code})' },
} as const satisfies Readonly<Record<string, Bilingual>>;

const problemTexts: Readonly<Record<DiagnosticsProblem, Bilingual>> = {
  dialog: {
    zh: '保存窗口没能打开，请再试一次。',
    en: 'The save window did not open. Try again.',
  },
  'no-permission': {
    zh: '没有权限写入所选位置。请换一个文件夹，例如「下载」。',
    en: 'You do not have permission to write there. Choose another folder, such as Downloads.',
  },
  'disk-full': {
    zh: '磁盘空间不足。清出一些空间后再试。',
    en: 'The disk is full. Free up some space, then try again.',
  },
  'read-only': {
    zh: '所选位置是只读的。请换一个文件夹。',
    en: 'That location is read-only. Choose another folder.',
  },
  'folder-missing': {
    zh: '所选文件夹不存在了。请重新选择保存位置。',
    en: 'That folder no longer exists. Choose where to save again.',
  },
  other: {
    zh: '写入文件时出错{code}。请换一个位置再试。',
    en: 'Writing the file failed{code}. Try another location.',
  },
};

/** Returns the message about an export. It has no text if the user cancelled. */
export function describeDiagnosticsExport(
  result: DiagnosticsExportResult,
  locale: Language,
): ActionOutcome {
  if (result.status === 'cancelled') return { ok: true };
  const texts = textsIn(outcomeTexts, locale);
  if (result.status === 'saved') {
    return { ok: true, message: fillIn(texts.saved, { path: result.path }), tone: 'info' };
  }
  const { problem, fileName, code } = result;
  const reason = fillIn(problemTexts[problem][locale], {
    code: code ? fillIn(texts.code, { code }) : '',
  });
  const details = fileName === undefined ? reason : fillIn(texts.file, { name: fileName, reason });
  return { ok: false, message: fillIn(texts.failed, { reason: details }), tone: 'error' };
}
