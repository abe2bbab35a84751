import type {
  ConfirmationTarget,
  HighRiskReason,
} from '../page-automation/settings/high-risk-judgement.ts';

export const CHROME_CONFIRM_ANSWERS = ['allow-once', 'trust-site', 'deny'] as const;
export type ChromeConfirmAnswer = (typeof CHROME_CONFIRM_ANSWERS)[number];

export const CHROME_CONFIRM_ACTIONS = [
  'click',
  'type',
  'press_key',
  'select_option',
  'file_upload',
  'read',
] as const;

export interface ChromeConfirmQuestion {
  readonly kind: 'high-risk' | 'site';
  readonly sessionId: string;
  readonly tabId: number;
  readonly action: (typeof CHROME_CONFIRM_ACTIONS)[number];
  readonly host: string;
  readonly target: ConfirmationTarget;
  readonly reasons: readonly HighRiskReason[];
  /** Consequences that the agent expects. */
  readonly impact?: string;
  /** Text, key, option or file names that the agent wants to enter. */
  readonly input?: string;
  readonly answers: readonly ChromeConfirmAnswer[];
  readonly id?: string;
}

/**
 * Returns true if the answer takes effect only when the user gives it in the app. In Chrome, a page
 * may always find a new way to falsify the question, so what it can win must stay small.
 */
export const needsConfirmationInApp = (
  { action }: Pick<ChromeConfirmQuestion, 'action'>,
  answer: ChromeConfirmAnswer,
): boolean => answer === 'trust-site' || (action === 'file_upload' && answer !== 'deny');

export interface ChromeConfirmRequest extends ChromeConfirmQuestion {
  readonly id: string;
  /** The answer that the user has clicked in Chrome, if they still have to confirm it in the app. */
  readonly chosenInChrome?: ChromeConfirmAnswer;
  /** Time in milliseconds since 1970. */
  readonly expiresAt: number;
  readonly text: { readonly title: string; readonly reasons: readonly string[] };
}

export interface ChromeConfirmEnd {
  readonly id: string;
  readonly answer: ChromeConfirmAnswer | 'expired';
  /** Whether the user answered in Chrome or in the app. */
  readonly via?: 'chrome' | 'desk';
}

export interface ChromeConfirmOutcome extends Omit<ChromeConfirmEnd, 'id'> {
  readonly request: ChromeConfirmRequest;
}

/** The result of a question. Pages can still read it for a while. */
export interface ChromeConfirmResult
  extends ChromeConfirmEnd,
    Pick<ChromeConfirmQuestion, 'kind' | 'sessionId' | 'action' | 'host' | 'target'> {
  readonly title: string;
  /** Time in milliseconds since 1970. */
  readonly at: number;
}

export type ChromeConfirmAnswerResult =
  { readonly ok: true } | { readonly ok: false; readonly code: 'unknown' | 'answered' | 'invalid' };
