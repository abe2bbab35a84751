import type {
  ChromeConfirmAnswer,
  ChromeConfirmEnd,
  ChromeConfirmRequest,
} from './confirmation.ts';

export type ChromeSessionState = 'running' | 'idle' | 'paused' | 'awaiting-confirm';

/** One call, in as many words as the bar has room for. */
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

/** Where a call aims, in the page. */
export interface ChromeAim {
  readonly rect?: ChromeRect;
  readonly name?: string;
}

/** One call while it runs. */
export interface ChromeOperation {
  /** Fires when the caller leaves, or the person stops. */
  readonly signal: AbortSignal;
  readonly stopped: boolean;
  readonly stopError: Error;
  /** From now on it works on that tab. */
  focus(tabId: number): void;
  /** Only the first one counts. */
  end(outcome?: ChromeStepOutcome): void;
}

export interface ChromeSessionDisplay {
  readonly sessionId: string;
  readonly title?: string;
  readonly state: ChromeSessionState;
  readonly tabId: number | null;
  readonly current?: ChromeDisplayStep & ChromeAim;
  /** The oldest first. */
  readonly steps: readonly (ChromeDisplayStep & {
    readonly name?: string;
    readonly outcome?: ChromeStepOutcome;
  })[];
  readonly pause?: ChromePause;
  readonly confirm?: ChromeShownConfirmation;
  readonly confirmResult?: ChromeConfirmEnd;
}

/** All that the extension draws. */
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

/** The buttons that the extension draws. */
export const CHROME_DISPLAY_ACTIONS = ['pause', 'resume', 'stop'] as const;

/** What the extension tells of the person. */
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

/** What the extension showed of a conversation when there was input. */
export const INPUT_VIEWS = ['running', 'awaiting-confirm', 'paused', 'idle', 'none'] as const;

export interface ChromeInputHints {
  readonly view?: (typeof INPUT_VIEWS)[number];
  /** The extension took it for the agent's. */
  readonly agent?: boolean;
  /** It was a press on what the extension itself has drawn. */
  readonly ownPress?: boolean;
  readonly shown?: boolean;
}

/** As the extension shows it, beside the element that it is about. */
export type ChromeShownConfirmation = Omit<ChromeConfirmRequest, 'sessionId' | 'tabId'> & {
  readonly rect?: ChromeRect;
};

/** A conversation that waits for the person, as the app shows it. */
export interface ChromeDeskPause extends ChromePause {
  readonly sessionId: string;
  readonly tabId: number | null;
}
