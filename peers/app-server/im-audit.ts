import { delayed, unavailable } from '../common/faults.ts';
import { membersOnly } from './server-module.ts';

const AUDIT = 'POST /s/:slug/api/desk/im-audit';

const SCENARIOS = {
  'audit-refused': {
    about: 'a batch of events is malformed',
    on: AUDIT,
    response: { status: 400 },
  },
  'audit-forbidden': { about: 'the user is not a member', on: AUDIT, response: { status: 403 } },
  'audit-failing': { about: 'events cannot be saved', on: AUDIT, response: { status: 500 } },
  'audit-unavailable': {
    about: 'an HTML page in place of a response',
    on: AUDIT,
    response: unavailable,
  },
  'audit-late': {
    about: 'events are saved, but the response takes 5 seconds',
    on: AUDIT,
    response: delayed(5000),
  },
} as const;

/** Creates the log of what the users' chat bots do, for the workspace's administrators. */
export function createImAudit() {
  const events: Readonly<Record<string, unknown>>[] = [];
  return {
    scenarios: SCENARIOS,
    routes: {
      [AUDIT]: membersOnly(({ body }) => {
        const known = new Set(events.map(({ event_id }) => event_id));
        const all = Array.isArray(body.events) ? body.events : [];
        const fresh = all.filter(({ event_id }) => !known.has(event_id));
        events.push(...fresh);
        const idsOf = (list: typeof all) => list.map(({ event_id }) => event_id);
        const duplicates = idsOf(all.filter((event) => !fresh.includes(event)));
        return { body: { accepted: idsOf(fresh), duplicates, rejected: [] } };
      }),
    },
    events,
  };
}
