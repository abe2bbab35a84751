import type { Unsubscribe } from '../../common/signal.ts';
import type { ProcessLoss } from '../platform.ts';
import type { PageMessage } from './bridge-channel.ts';
import type { ViewEvent, ViewOperations } from './outer-channel.ts';
import type { ProtocolSession } from './protocol.ts';

/** One page in a window, with the element that shows it there. */
export interface View {
  readonly partition: string;
  readonly session: ProtocolSession;
  /** Its main frame, which has the name of the browser's target. */
  readonly frameId: string;
  /** What the page asks of its surroundings. */
  onEvent(listener: (event: ViewEvent) => void): Unsubscribe;
  onCrashed(listener: (loss: ProcessLoss) => void): Unsubscribe;
  call<Name extends keyof ViewOperations>(
    name: Name,
    ...values: Parameters<ViewOperations[Name]>
  ): Promise<Awaited<ReturnType<ViewOperations[Name]>>>;
  /** The same, when it may come too late. */
  tell<Name extends keyof ViewOperations>(
    name: Name,
    ...values: Parameters<ViewOperations[Name]>
  ): void;
  close(): void;
  /** Before it loads anything. */
  filter(script: string, facts: unknown): Promise<void>;
}

/** Has the outer page know, by what the view's page tells, that the view has the keyboard. */
export function reportKeyboardFocus(view: View, message: PageMessage): void {
  if (message.type === 'press') view.tell('tookKeyboard', true);
  else if (message.type === 'focus' && message.focused) view.tell('tookKeyboard', false);
}
