import {
  type ActionArguments,
  AgentBrowserError,
  type AgentBrowserLog,
  confirmationTargetOf,
  describeSiteDenial,
  type ElementRef,
  evaluate,
  type HighRiskConfirmations,
  type HighRiskSettingsStore,
  inspectWriteTarget,
  MAX_IMPACT_LENGTH,
  reasonsFor,
  type SiteDecision,
  type SiteRuleStore,
  secretField,
  siteHostOf,
  urlHost,
  type WriteTarget,
  writeNeedsInspection,
} from '../../browser/index.ts';
import { errorClassOf } from '../../common/errors.ts';
import { isText, nonEmptyText } from '../../common/records.ts';
import type { ChromeCaller } from '../caller.ts';
import type { ChromeConfirmAnswer, ChromeConfirmQuestion } from '../confirmation.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import type { AskPerson } from './ask-person.ts';

/** One change of a page, before it is made. */
export interface ChromeWriteStep {
  readonly action: Exclude<ChromeConfirmQuestion['action'], 'read'>;
  /** Absent for text and keys, which go to whatever has the focus. */
  readonly element?: ElementRef;
  readonly key?: string;
  /** What the person is shown of a text, a key, a choice or a file. */
  readonly input?: string;
  /** Nothing of it may go into a field for passwords. */
  readonly refusePassword?: boolean;
}

/** What has been settled for the whole of one tool call. */
export interface CallConsent {
  clearedHost: string | undefined;
  /** The agent calls it high-risk itself: that counts for its first write. */
  declared: boolean;
  readonly impact: string | undefined;
}

export function consentOf({ highRisk, impact }: ActionArguments): CallConsent {
  const told = isText(impact) ? impact.trim().slice(0, MAX_IMPACT_LENGTH) : '';
  return { clearedHost: undefined, declared: highRisk === true, impact: told || undefined };
}

export interface WriteGateOptions {
  readonly host: ChromeTabHost;
  readonly siteRules: Pick<SiteRuleStore, 'decide'> & {
    trust(hostname: string, sessionId: string): Promise<unknown>;
  };
  readonly highRisk: Pick<HighRiskSettingsStore, 'get'>;
  readonly confirmations: HighRiskConfirmations;
  readonly ask: AskPerson;
  readonly log: AgentBrowserLog;
}

export interface WriteInChrome {
  readonly tab: ChromeTab;
  readonly caller: ChromeCaller;
  readonly consent: CallConsent;
  readonly signal: AbortSignal;
}

/**
 * Lets a write pass, after the person's word where it takes one; rejects with why not. Answers what it was
 * judged on, which is what it may be done to.
 */
export type AuthorizeWrite = (
  write: WriteInChrome,
  step: ChromeWriteStep,
) => Promise<WriteTarget | undefined>;

export function createWriteGate(options: WriteGateOptions): AuthorizeWrite {
  const { host, siteRules, highRisk, confirmations, ask, log } = options;

  return async function authorize(write, step) {
    const { tab, caller, consent, signal } = write;
    const values = step.key === undefined ? {} : { key: step.key };
    const place = `session=${caller.sessionId} tab=${tab.tabId}`;
    const hostname = urlHost(await addressOf(host, tab, signal));
    const site = siteHostOf(hostname);
    host.assertAddress(tab, tab.url);
    const decision = await siteRules.decide(hostname, 'write');
    if (decision.kind === 'deny') throw refuseSite(decision, place);

    const asksForSite =
      decision.kind === 'ask' && consent.clearedHost !== site && caller.fullAccess !== true;
    const { declared } = consent;
    const inspects =
      writeNeedsInspection(step.action, values) || step.refusePassword || asksForSite || declared;
    const target = inspects ? await inspect(write, step) : undefined;
    const settings = await highRisk.get();
    const reasons = reasonsFor(
      {
        action: step.action,
        values,
        target,
        declared,
        site: decision,
        place: `${place} host=${site || '-'}`,
      },
      settings,
      log,
    );
    consent.declared = false;
    if (!target || (reasons.length === 0 && !asksForSite)) {
      consent.clearedHost = site;
      return target;
    }

    const { role, name, ref } = target;
    const subjectOf = (present: WriteTarget, presentHost: string) => ({
      sessionId: caller.sessionId,
      action: step.action,
      host: presentHost,
      target: confirmationTargetOf(step.action, values, present),
    });
    const { id, impact } = confirmations.issue(
      subjectOf(target, site),
      target,
      reasons,
      consent.impact,
    );
    const isHighRisk = reasons.length > 0;
    const question = {
      ...(isHighRisk ? { kind: 'high-risk' as const, id } : { kind: 'site' as const }),
      host: hostname,
      target: { role, name, ...(ref !== undefined && { ref }) },
      reasons,
      ...(isHighRisk && impact && { impact }),
    };
    const answers: readonly ChromeConfirmAnswer[] = isHighRisk
      ? ['allow-once', 'deny']
      : ['allow-once', 'trust-site', 'deny'];
    const answer = await ask(write, step, question, answers);
    if (answer === 'trust-site') await trust(hostname, caller.sessionId);

    // People think for a while, and pages go on meanwhile.
    const hostNow = siteHostOf(urlHost(await addressOf(host, tab, signal)));
    if (hostNow !== site) throw staleSite(hostNow);
    const targetNow = await inspect(write, step);
    if (!confirmations.consume(id, subjectOf(targetNow, hostNow))) throw staleTarget();
    consent.clearedHost = site;
    return targetNow;
  };

  async function inspect(
    { tab, signal }: WriteInChrome,
    { action, element, key = 'a', refusePassword }: ChromeWriteStep,
  ): Promise<WriteTarget> {
    const target = element
      ? await inspectWriteTarget(host, tab, action, {}, signal, element)
      : await inspectWriteTarget(host, tab, 'press_key', { key }, signal);
    if (refusePassword && target.password) throw secretField();
    return target;
  }

  function refuseSite(decision: Extract<SiteDecision, { kind: 'deny' }>, place: string): Error {
    const { code, host: denied, rule } = decision;
    log(`website rule refused a write; ${place} code=${code} host=${denied} rule=${rule.pattern}`);
    return new AgentBrowserError(code, describeSiteDenial(decision));
  }

  /** The person has said yes to this write in any case. */
  async function trust(hostname: string, sessionId: string): Promise<void> {
    const place = `session=${sessionId} host=${hostname}`;
    try {
      await siteRules.trust(hostname, sessionId);
      log(`site trusted from a confirmation; ${place}`);
    } catch (error) {
      log(`trusting the site failed; ${place}`, errorClassOf(error));
    }
  }
}

/** Where the tab is at this moment. Its refs are no good at another address. */
export async function addressOf(
  host: ChromeTabHost,
  tab: ChromeTab,
  signal: AbortSignal,
): Promise<string> {
  const href = nonEmptyText(await evaluate(host, tab, '() => location.href', [], signal));
  if (href !== undefined && href !== tab.url) {
    tab.refs = new Map();
    tab.url = href;
  }
  return tab.url;
}

function staleSite(host: string): AgentBrowserError {
  return new AgentBrowserError(
    'stale-ref',
    `the page changed to another site (${host || 'a blank page'}) before the confirmed action ran, so nothing was done. Call read_page and decide again.`,
  );
}

function staleTarget(): AgentBrowserError {
  return new AgentBrowserError(
    'stale-ref',
    'the page changed what the user had agreed to before the action ran, so nothing was done. Call read_page and decide again.',
  );
}
