import { randomUUID } from 'node:crypto';
import type { Unsubscribe } from '../../common/signal.ts';
import { MyFilesFileError } from './file-error.ts';

/** Stands for who is signed in now, and never again for anybody. Nothing for nobody. */
export type AgentScope = () => string | undefined;

/** What the agent learned of one person's files serves for nobody else, nor for their next sign-in. */
export function createAgentScope(
  session: { subscribe(listener: () => void): Unsubscribe },
  identity: () => string | null,
): AgentScope {
  const begin = (who: string | null) => ({ who, scope: who === null ? undefined : randomUUID() });
  let present = begin(identity());
  session.subscribe(() => {
    const who = identity();
    if (who !== present.who) present = begin(who);
  });
  return () => present.scope;
}

/** One request of the agent, for the person who was signed in when it came. */
export interface AgentCall {
  readonly scope: string;
  /** Fires when the agent does not wait any more. */
  readonly signal: AbortSignal;
  isCurrent(): boolean;
  /** Throws what the agent is told of a file action that ends half-way. */
  checkCurrent(): void;
}

export function createAgentCall(scope: AgentScope, signal: AbortSignal): AgentCall | undefined {
  const own = scope();
  if (own === undefined) return undefined;
  return {
    scope: own,
    signal,
    isCurrent: () => scope() === own && !signal.aborted,
    checkCurrent() {
      if (scope() !== own) throw new MyFilesFileError('scope-changed');
      if (signal.aborted) throw new MyFilesFileError('cancelled');
    },
  };
}
