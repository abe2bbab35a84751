import type {
  ChromeConfirmAnswer,
  ChromeConfirmEnd,
  ChromeConfirmRequest,
} from './confirmation.ts';

export type ChromeSessionState = 'running' | 'idle' | 'paused' | 'awaiting-confirm';

/** A tool call, as the user reads it in the bar. */
export interface ChromeDisplayStep {
  readonly tool: string;
  readonly target?: string;
  readonly offset?: number;
  readonly rows?: { readonly first: number; readonly last: number };
}

export type ChromeStepOutcome =
  { readonly ok: true; readonly title?: string } | { readonly ok: false; readonly code: string };

export interface ChromeRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** The element that a call works on. */
export interface ChromeAim {
  readonly rect?: ChromeRect;
  readonly name?: string;
}

/** A running tool call. */
export interface ChromeOperation {
  /** Aborts when the caller cancels or the user presses "Stop". */
  readonly signal: AbortSignal;
  readonly stopped: boolean;
  readonly stopError: Error;
  /** Call when the tool continues in this tab. */
  focus(tabId: number): void;
  /** Further calls do nothing. */
  end(outcome?: ChromeStepOutcome): void;
}

export interface ChromeSessionDisplay {
  readonly sessionId: string;
  readonly title?: string;
  readonly state: ChromeSessionState;
  readonly tabId: number | null;
  readonly current?: ChromeDisplayStep & ChromeAim;
  /** Latest steps, starting with the oldest. */
  readonly steps: readonly (ChromeDisplayStep & {
    readonly name?: string;
    readonly outcome?: ChromeStepOutcome;
  })[];
  readonly pause?: ChromePause;
  readonly confirm?: ChromeShownConfirmation;
  readonly confirmResult?: ChromeConfirmEnd;
}

/** State of everything that the extension shows. */
export interface ChromeDisplaySnapshot {
  readonly theme: 'light' | 'dark';
  readonly locale: 'zh' | 'en';
  readonly sessions: readonly ChromeSessionDisplay[];
}

export interface ChromePause {
  readonly cause: 'user' | 'user-input' | 'handoff';
  readonly reason?: string;
  readonly details?: string;
}

/** The buttons of the extension's bar. */
export const CHROME_DISPLAY_ACTIONS = ['pause', 'resume', 'stop'] as const;

/** Reported by the extension when the user does something in Chrome. */
export type ChromeDisplayEvent =
  | {
      readonly kind: 'control';
      readonly sessionId: string;
      readonly action: (typeof CHROME_DISPLAY_ACTIONS)[number];
    }
  | {
      readonly kind: 'user-input';
      readonly tabId: number;
      readonly input: 'key' | 'pointer';
      readonly hints?: ChromeInputHints;
    }
  | {
      readonly kind: 'confirm';
      readonly sessionId: string;
      readonly id: string;
      readonly answer: ChromeConfirmAnswer;
    }
  | { readonly kind: 'reveal'; readonly sessionId: string };

/** State that the extension showed when the user input happened. */
export const INPUT_VIEWS = ['running', 'awaiting-confirm', 'paused', 'idle', 'none'] as const;

export interface ChromeInputHints {
  readonly view?: (typeof INPUT_VIEWS)[number];
  /** True if the extension takes the input for the agent's. */
  readonly agent?: boolean;
  /** True for a click on the extension's own overlay. */
  readonly ownPress?: boolean;
  readonly shown?: boolean;
}

/** A question as the extension shows it, at the element that it is about. */
export type ChromeShownConfirmation = Omit<ChromeConfirmRequest, 'sessionId' | 'tabId'> & {
  readonly rect?: ChromeRect;
};

/** A paused session as the app shows it. */
export interface ChromeDeskPause extends ChromePause {
  readonly sessionId: string;
  readonly tabId: number | null;
}
