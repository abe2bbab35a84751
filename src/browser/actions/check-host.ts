import {
  type ActionArguments,
  AgentBrowserError,
  badRequest,
  urlHost,
} from '../../page-automation/index.ts';
import type { GuestTab } from './guest-host.ts';

/** Throws if the page has left the site for which the user allowed the action. */
export function checkHost(
  { guest }: Pick<GuestTab, 'guest'>,
  { expectHost }: ActionArguments,
): void {
  if (expectHost === undefined) return;
  if (typeof expectHost !== 'string') throw badRequest('expectHost must be a host name');
  const host = urlHost(guest.address);
  if (host === expectHost) return;
  throw new AgentBrowserError(
    'stale-ref',
    `the page changed to another site (${host || 'a blank page'}) before the confirmed action ran, so nothing was done. Call browser_snapshot and decide again.`,
  );
}
