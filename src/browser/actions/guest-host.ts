import type {
  ActionArguments,
  ActionContext,
  AgentBlockReason,
  ConfirmationRequest,
  PageHost,
  PageInfo,
  PageTab,
  WriteAction,
  WriteTarget,
} from '../../page-automation/index.ts';
import type { Guest } from '../../platform/index.ts';

/** A tab of the built-in browser. */
export interface GuestTab extends PageTab {
  readonly guest: Guest;
  /** "cwd:" and the workspace's folder, or "session:" and the session's id. */
  readonly workspaceKey: string;
  /**
   * Why the latest navigation of the page was refused. An action clears it just before its input, and
   * so hears only of what that has started.
   */
  blocked: AgentBlockReason | undefined;
}

/** What only the built-in browser can do. */
export interface GuestHost extends PageHost {
  /** How long a page gets to follow an input, in milliseconds. */
  readonly settleMs: number;

  /** Throws while the page draws nothing, before anything is sent to it. */
  assertRendering(tab: GuestTab): void;
  /** Waits until a click or a key has had its effect. The note tells of a refused navigation. */
  afterInput(tab: GuestTab, signal: AbortSignal): Promise<PageInfo & { readonly note?: string }>;
  /** Rejects with the signal's reason when that fires. */
  pause(milliseconds: number, signal: AbortSignal): Promise<void>;
  /** Bounds a call to the guest. Its own signal fires when the time is up, too. */
  within<Result>(
    call: (limited: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result>;
  /** What the person must be asked before the write is done, if anything. */
  highRiskRequest(
    tab: GuestTab,
    write: WriteAction,
    values: ActionArguments,
    host: string,
    target: WriteTarget,
  ): Promise<ConfirmationRequest | undefined>;
}

export type GuestAction = (
  context: ActionContext<GuestHost, GuestTab>,
  values: ActionArguments,
  /** What a write was allowed for: it is done to that element, which nobody has to find again. */
  judged?: WriteTarget,
) => Promise<object>;
