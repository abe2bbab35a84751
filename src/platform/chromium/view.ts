import type { Unsubscribe } from '../../common/signal.ts';
import type { ProcessLoss } from '../platform.ts';
import type { ViewEvent, ViewOperations } from './outer-channel.ts';
import type { ProtocolSession } from './protocol.ts';

/** A page in a window, and the outer page's element that shows it. */
export interface View {
  readonly partition: string;
  readonly session: ProtocolSession;
  /** ID of the main frame, which is also the ID of the browser's target. */
  readonly frameId: string;
  /** Calls the listener when the page needs something from the window, such as a dialog. */
  onEvent(listener: (event: ViewEvent) => void): Unsubscribe;
  onCrashed(listener: (loss: ProcessLoss) => void): Unsubscribe;
  call<Name extends keyof ViewOperations>(
    name: Name,
    ...values: Parameters<ViewOperations[Name]>
  ): Promise<Awaited<ReturnType<ViewOperations[Name]>>>;
  /** Like `call`, but ignores the result. It fails if the view closes first, which is normal. */
  tell<Name extends keyof ViewOperations>(
    name: Name,
    ...values: Parameters<ViewOperations[Name]>
  ): void;
  close(): void;
  /** Installs a request filter. Call before the view loads anything. */
  filter(script: string, facts: unknown): Promise<void>;
}
