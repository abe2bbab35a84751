import type { Language } from '../../common/language.ts';
import { isFiniteNumber, isRecord, isText } from '../../common/records.ts';
import type { UpdateCode } from '../../updates/page-api.ts';
import { updateDialogTexts } from '../../updates/texts.ts';
import { formatText, type TextWithValues, toTextTable } from './text-with-values.ts';

export type DialogKey = keyof typeof updateDialogTexts;

/** Content of the update dialog. The harness's page can use it for a dialog of its own. */
export interface UpdateDialogView {
  readonly tone: 'busy' | 'done' | 'progress' | 'ready' | 'error';
  readonly message: TextWithValues<DialogKey>;
  readonly hint?: TextWithValues<DialogKey>;
  /** Integer from 0 to 100. Undefined if there is no progress bar. */
  readonly percent?: number;
  readonly actions: readonly UpdateDialogAction[];
  /** True if the dialog links to the download page. */
  readonly downloadPage: boolean;
}

export interface UpdateDialogAction {
  readonly id: 'ok' | 'background' | 'install' | 'retry';
  readonly label: DialogKey;
  readonly variant: 'primary' | 'outline';
  readonly disabled: boolean;
}

export interface UpdateDialogContext {
  /** True while the dialog's own check runs. */
  readonly opening: boolean;
  /** True if the request for that check failed. */
  readonly requestFailed: boolean;
  /** True after the user chose to install the update. */
  readonly installing: boolean;
}

const ERROR_KEY: ReadonlyMap<unknown, DialogKey> = new Map<UpdateCode, DialogKey>([
  ['check-failed', 'error_check'],
  ['download-failed', 'error_download'],
  ['update-file-locked', 'error_file_locked'],
  ['install-busy', 'error_install_busy'],
  ['install-failed', 'error_install'],
  ['install-timeout', 'error_install'],
  ['install-not-writable', 'error_not_writable'],
]);

export const UPDATE_DIALOG_COPY = toTextTable(updateDialogTexts);

const CHECKING: UpdateDialogView = {
  tone: 'busy',
  message: line('checking'),
  actions: [],
  downloadPage: false,
};

/** Returns the dialog's content. Pages call this, too, so the status can be any value. */
export function updateDialogView(
  status: unknown,
  { opening, requestFailed, installing }: UpdateDialogContext,
): UpdateDialogView {
  if (requestFailed && !opening) return failed('check-failed');
  if (!isRecord(status) || !isText(status.currentVersion)) return CHECKING;
  const version = isText(status.availableVersion) ? status.availableVersion : '';
  switch (status.phase) {
    case 'available':
      return underWay(version, 0, false);
    case 'downloading':
      return underWay(version, wholePercent(status.percent), status.stalled === true);
    case 'downloaded':
      return ready(version, installing);
  }
  // The result of an earlier check says nothing about the current one.
  if (opening) return CHECKING;
  switch (status.phase) {
    case 'idle':
    case 'up-to-date':
    case 'unsupported':
      return upToDate(status.currentVersion);
    case 'error':
      return failed(status.code);
    default:
      return CHECKING;
  }
}

function underWay(version: string, percent: number, stalled: boolean): UpdateDialogView {
  const params = { percent: String(percent) };
  return {
    tone: 'progress',
    message: version
      ? line('downloading', { version, ...params })
      : line('downloading_unknown', params),
    ...(stalled && { hint: line('slow') }),
    percent,
    actions: [{ id: 'background', label: 'background', variant: 'outline', disabled: false }],
    downloadPage: false,
  };
}

function ready(version: string, installing: boolean): UpdateDialogView {
  const label = installing ? 'installing' : 'install';
  return {
    tone: 'ready',
    message: version ? line('ready', { version }) : line('ready_unknown'),
    actions: [{ id: 'install', label, variant: 'primary', disabled: installing }],
    downloadPage: false,
  };
}

function upToDate(version: string): UpdateDialogView {
  return {
    tone: 'done',
    message: line('up_to_date', { version }),
    actions: [{ id: 'ok', label: 'ok', variant: 'primary', disabled: false }],
    downloadPage: false,
  };
}

function failed(code: unknown): UpdateDialogView {
  return {
    tone: 'error',
    message: line(ERROR_KEY.get(code) ?? 'error_generic'),
    actions: [{ id: 'retry', label: 'retry', variant: 'primary', disabled: false }],
    downloadPage: true,
  };
}

function wholePercent(value: unknown): number {
  return isFiniteNumber(value) ? Math.min(Math.max(Math.round(value), 0), 100) : 0;
}

export function updateDialogText(text: TextWithValues<DialogKey>, language: Language): string {
  return formatText(UPDATE_DIALOG_COPY, text, language);
}

function line(
  key: DialogKey,
  params: TextWithValues<DialogKey>['params'] = {},
): TextWithValues<DialogKey> {
  return { key, params };
}
