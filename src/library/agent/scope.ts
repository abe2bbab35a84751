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

/** Context of one request of the agent. It belongs to the user who was signed in when it arrived. */
export interface AgentCall {
  readonly scope: string;
  /** Aborted when the agent stops waiting. */
  readonly signal: AbortSignal;
  /** Returns false once the user has changed or the agent stopped waiting. */
  isCurrent(): boolean;
  /** Throws the error for the agent if the request is no longer current. */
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
