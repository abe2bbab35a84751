import { errorClassOf } from '../../common/errors.ts';
import { isText, nonEmptyText } from '../../common/records.ts';
import {
  type ActionArguments,
  type ActionContext,
  AgentBrowserError,
  type AgentBrowserLog,
  confirmationTargetOf,
  describeSiteDenial,
  type ElementRef,
  evaluate,
  type HighRiskConfirmations,
  type HighRiskReason,
  type HighRiskSettingsStore,
  highRiskReasonsFor,
  inspectWriteTarget,
  MAX_IMPACT_LENGTH,
  type SiteDecision,
  type SiteRuleStore,
  secretField,
  siteHostOf,
  urlHost,
  type WriteTarget,
  writeNeedsInspection,
} from '../../page-automation/index.ts';
import type { ChromeCaller } from '../caller.ts';
import type { ChromeConfirmQuestion } from '../confirmation.ts';
import { describeTab } from '../tabs/address-policy.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import type { AskUser } from './ask-user.ts';

/** A change of a page that has to be authorized. */
export interface ChromeWriteStep {
  readonly action: Exclude<ChromeConfirmQuestion['action'], 'read'>;
  /** Undefined for text and keys, which go to the focused element. */
  readonly element?: ElementRef;
  readonly key?: string;
  /** Text, key, option or file names that the question shows to the user. */
  readonly input?: string;
  /** True if the write must be refused for a password field. */
  readonly refusePassword?: boolean;
}

/** Consent of the user that applies to the whole tool call. */
export interface CallConsent {
  clearedHost: string | undefined;
  /** True if the agent has marked the call as high-risk. Counts for its first write only. */
  declared: boolean;
  readonly impact: string | undefined;
}

export function createCallConsent({ highRisk, impact }: ActionArguments): CallConsent {
  const statedImpact = isText(impact) ? impact.trim().slice(0, MAX_IMPACT_LENGTH) : '';
  return { clearedHost: undefined, declared: highRisk === true, impact: statedImpact || undefined };
}

export interface WriteGateOptions {
  readonly host: ChromeTabHost;
  readonly siteRules: Pick<SiteRuleStore, 'decide'> & {
    trust(hostname: string, sessionId: string): Promise<unknown>;
  };
  readonly highRisk: Pick<HighRiskSettingsStore, 'get'>;
  readonly confirmations: HighRiskConfirmations;
  readonly ask: AskUser;
  readonly log: AgentBrowserLog;
}

export interface ChromeWriteContext extends ActionContext<ChromeTabHost, ChromeTab> {
  readonly caller: ChromeCaller;
  readonly consent: CallConsent;
}

/**
 * Authorizes a write, if necessary by asking the user. Resolves with the element that was checked,
 * which is the only one that may be changed. Rejects if the write is refused.
 */
export type AuthorizeWrite = (
  write: ChromeWriteContext,
  step: ChromeWriteStep,
) => Promise<WriteTarget | undefined>;

export function createWriteGate(options: WriteGateOptions): AuthorizeWrite {
  const { host, siteRules, highRisk, confirmations, ask, log } = options;

  return async function authorize(write, step) {
    const { tab, caller, consent } = write;
    const hostname = urlHost(await addressOf(write));
    host.assertAddress(tab, tab.url);
    const site = await siteRules.decide(hostname, 'write');
    if (site.kind === 'deny') throw refuseSite(site, tab);

    const isNewSite =
      site.kind === 'ask' && consent.clearedHost !== site.host && caller.fullAccess !== true;
    const { target, reasons } = await assessRisk(write, step, site, isNewSite);
    const asks = isNewSite || reasons.length > 0;
    const agreed = target && asks ? await confirm(write, step, target, reasons) : target;
    consent.clearedHost = site.host;
    return agreed;
  };

  /** Inspects the element if necessary. Returns it with the reasons why the write is high-risk. */
  async function assessRisk(
    write: ChromeWriteContext,
    step: ChromeWriteStep,
    site: SiteDecision,
    isNewSite: boolean,
  ) {
    const { tab, consent } = write;
    const { action, refusePassword } = step;
    const { declared } = consent;
    consent.declared = false;
    const values = { key: step.key };
    const isSeen = writeNeedsInspection(action, values) || refusePassword || isNewSite || declared;
    const target = isSeen ? await inspect(write, step) : undefined;
    const logContext = `${describeTab(tab)} host=${site.host || '-'}`;
    const question = { action, args: values, target, declared, site, logContext };
    return { target, reasons: highRiskReasonsFor(question, await highRisk.get(), log) };
  }

  /** Asks the user, and returns the element that they have agreed to. */
  async function confirm(
    write: ChromeWriteContext,
    step: ChromeWriteStep,
    target: WriteTarget,
    reasons: readonly HighRiskReason[],
  ): Promise<WriteTarget> {
    const { tab, caller, consent } = write;
    const { sessionId } = caller;
    const { action, key, input } = step;
    const hostname = urlHost(tab.url);
    const subjectOf = (present: WriteTarget) => ({
      sessionId,
      action,
      host: siteHostOf(urlHost(tab.url)),
      target: confirmationTargetOf(action, { key }, present),
    });
    const isHighRisk = reasons.length > 0;
    const impact = isHighRisk ? consent.impact : undefined;
    const request = confirmations.issue(subjectOf(target), target, reasons, impact);
    const question = isHighRisk
      ? ({ kind: 'high-risk', answers: ['allow-once', 'deny'] } as const)
      : ({ kind: 'site', answers: ['allow-once', 'trust-site', 'deny'] } as const);
    const { element } = target;
    const shownInput = input !== undefined && { input };
    const answer = await ask(write, { ...request, ...question, action, element, ...shownInput });
    if (answer === 'trust-site') await trust(hostname, sessionId);

    // The page may have changed while the user was thinking.
    const currentHost = siteHostOf(urlHost(await addressOf(write)));
    if (currentHost !== request.host) throw staleSite(currentHost);
    const present = await inspect(write, step);
    if (!confirmations.consume(request.id, subjectOf(present))) throw staleTarget();
    return present;
  }

  async function inspect(
    write: ChromeWriteContext,
    { action, element, key = 'a', refusePassword }: ChromeWriteStep,
  ): Promise<WriteTarget> {
    const target = element
      ? await inspectWriteTarget(write, action, {}, element)
      : await inspectWriteTarget(write, 'press_key', { key });
    if (refusePassword && target.password) throw secretField();
    return target;
  }

  function refuseSite(denial: Extract<SiteDecision, { kind: 'deny' }>, tab: ChromeTab): Error {
    const { code, rule } = denial;
    const why = `code=${code} host=${denial.host} rule=${rule.pattern}`;
    log(`website rule refused a write; ${describeTab(tab)} ${why}`);
    return new AgentBrowserError(code, describeSiteDenial(denial));
  }

  /** Stores the rule. The write goes on even if that fails, because the user has allowed it. */
  async function trust(hostname: string, sessionId: string): Promise<void> {
    const logContext = `session=${sessionId} host=${hostname}`;
    try {
      await siteRules.trust(hostname, sessionId);
      log(`site trusted from a confirmation; ${logContext}`);
    } catch (error) {
      log(`trusting the site failed; ${logContext}`, errorClassOf(error));
    }
  }
}

/** Returns the page's current address. Forgets the refs if it has changed. */
async function addressOf(context: ActionContext<ChromeTabHost, ChromeTab>): Promise<string> {
  const { tab } = context;
  const href = nonEmptyText(await evaluate(context, '() => location.href', []));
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
    'the element changed after the user agreed to the action, so nothing was done. Call read_page, then decide again.',
  );
}
