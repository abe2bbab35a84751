import type { Deadline } from '../../common/deadline.ts';
import type {
  ActionArguments,
  ActionContext,
  AgentBlockReason,
  ConfirmationRequest,
  FileDialog,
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
  /** "cwd:" followed by the workspace's folder, or "session:" followed by the session's ID. */
  readonly workspaceKey: string;
  /**
   * Why the latest navigation of the page was blocked. Each action clears it before its input, to
   * find out whether that input started a blocked navigation.
   */
  blocked: AgentBlockReason | undefined;
}

/** The built-in browser, as seen by actions that only it offers. */
export interface GuestHost extends PageHost {
  /** Time between an input and the next look at the page. */
  readonly settleMs: number;

  /** Throws if the window is hidden, because its pages then do not render or accept clicks. */
  assertRendering(tab: GuestTab): void;
  /**
   * Waits for the navigation that an input may have started. The note tells the agent what the page
   * attempted but was not allowed to do.
   */
  afterInput(tab: GuestTab, signal: AbortSignal): Promise<PageInfo & { readonly note?: string }>;
  /** Resolves after this time, or rejects with the signal's reason. */
  pause(milliseconds: number, signal: AbortSignal): Promise<void>;
  /**
   * Limits the time of a call to the guest. Pass the deadline on, so that nothing is sent after it.
   */
  within<Result>(
    call: (deadline: Deadline) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result>;
  /**
   * Rejects if an upload needs a confirmation that the user has not given. Returns the element that
   * was inspected for this, which the action must use.
   */
  assertConfirmed(
    tab: GuestTab,
    action: WriteAction,
    args: ActionArguments,
    signal: AbortSignal,
  ): Promise<WriteTarget | undefined>;
  /**
   * Runs a click that should open a file dialog. Returns the dialog, which is not shown: the page
   * waits until its field gets files.
   */
  catchFileDialog(tab: GuestTab, click: () => Promise<void>): Promise<FileDialog | undefined>;
  /**
   * Returns the question that the user must answer before the write, or undefined if there is none.
   */
  highRiskRequest(
    tab: GuestTab,
    write: WriteAction,
    args: ActionArguments,
    host: string,
    target: WriteTarget,
  ): Promise<ConfirmationRequest | undefined>;
}

export type GuestAction = (
  context: ActionContext<GuestHost, GuestTab>,
  args: ActionArguments,
  /**
   * The element for which a write was allowed. The action must use it instead of resolving the ref
   * again.
   */
  checkedTarget?: WriteTarget,
) => Promise<object>;
