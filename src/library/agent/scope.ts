import { randomUUID } from 'node:crypto';
import type { MyFilesClient } from '../contracts.ts';
import { MyFilesFileError } from './file-error.ts';

/**
 * Returns a random id for the current sign-in, which is never used again. Undefined if nobody is
 * signed in, or if the user or the workspace is not known yet.
 */
export type AgentScope = () => string | undefined;

/** Binds what the agent has learned about files to one sign-in of one user. */
export function createAgentScope(owner: MyFilesClient['owner']): AgentScope {
  const scopes = new WeakMap<AbortSignal, string>();
  return () => {
    const current = owner();
    if (!current?.userId) return undefined;
    const scope = scopes.get(current.signal) ?? randomUUID();
    scopes.set(current.signal, scope);
    return scope;
  };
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
