import { AgentBrowserError } from '../agent-browser-error.ts';

export function badRequest(message: string): AgentBrowserError {
  return new AgentBrowserError('bad-request', message);
}

export function notInteractable(message: string): AgentBrowserError {
  return new AgentBrowserError('not-interactable', message);
}
