import type { Language } from '../../common/language.ts';
import { isOneOf, isRecord, isText } from '../../common/records.ts';
import { UPDATE_ATTENTION_CODES, type UpdateAttentionCode } from '../../updates/page-api.ts';
import { updateCardTexts } from '../../updates/texts.ts';
import { formatText, type TextWithValues, toTextTable } from './text-with-values.ts';

export type CardKey = keyof typeof updateCardTexts;

/** Content of the update card. The harness's page can use it for a card of its own. */
export interface UpdateCardView {
  readonly kind: 'ready' | 'installing' | 'failed';
  readonly tone: 'ready' | 'busy' | 'error';
  readonly title: TextWithValues<CardKey>;
  readonly description?: TextWithValues<CardKey>;
  readonly action?: { readonly id: 'install' | 'retry'; readonly label: CardKey };
  readonly closable: boolean;
}

const CODE_KEY = {
  'update-file-locked': 'code_update_file_locked',
  'install-busy': 'code_install_busy',
  'install-failed': 'code_install_failed',
  'install-timeout': 'code_install_timeout',
  'install-not-writable': 'code_install_not_writable',
} as const satisfies Readonly<Record<UpdateAttentionCode, CardKey>>;

export const UPDATE_CARD_COPY = toTextTable(updateCardTexts);

/**
 * Returns the card's content, or undefined if there is no card. Pages call this, too, so the status
 * can be any value.
 */
export function updateCardView(status: unknown, installing: boolean): UpdateCardView | undefined {
  if (!isRecord(status)) return undefined;
  const { phase, code, availableVersion, dismissed } = status;
  if (phase === 'downloaded' && installing) {
    return { kind: 'installing', tone: 'busy', title: line('installing_title'), closable: false };
  }
  if (phase === 'downloaded' && dismissed !== true) {
    const version = isText(availableVersion) ? availableVersion : '';
    return {
      kind: 'ready',
      tone: 'ready',
      title: line('ready_title', { version }),
      action: { id: 'install', label: 'restart' },
      closable: true,
    };
  }
  if (phase === 'error' && isOneOf(UPDATE_ATTENTION_CODES, code)) {
    return {
      kind: 'failed',
      tone: 'error',
      title: line('failed_title'),
      description: line(CODE_KEY[code]),
      action: { id: 'retry', label: 'retry' },
      closable: false,
    };
  }
  return undefined;
}

export function updateCardText(
  text: TextWithValues<CardKey> | CardKey,
  language: Language,
): string {
  return formatText(UPDATE_CARD_COPY, isText(text) ? line(text) : text, language);
}

function line(
  key: CardKey,
  params: TextWithValues<CardKey>['params'] = {},
): TextWithValues<CardKey> {
  return { key, params };
}
