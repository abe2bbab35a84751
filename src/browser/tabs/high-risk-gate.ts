import { errorClassOf } from '../../common/errors.ts';
import { isText } from '../../common/records.ts';
import type {
  ActionArguments,
  AgentBrowserLog,
  ConfirmationRequest,
  ConfirmationSubject,
  HighRiskConfirmations,
  HighRiskReason,
  HighRiskSettingsStore,
  PageHost,
  SiteRuleStore,
  WriteAction,
} from '../../page-automation/index.ts';
import {
  AgentBrowserError,
  confirmationTargetOf,
  DEFAULT_HIGH_RISK_SETTINGS,
  type HighRiskSettings,
  highRiskReasonsFor,
  inspectWriteTarget,
  siteHostOf,
  type WriteTarget,
  writeNeedsInspection,
} from '../../page-automation/index.ts';
import type { AgentTab } from './agent-tab.ts';

export interface HighRiskGateOptions {
  readonly siteRules: Pick<SiteRuleStore, 'decide'> | undefined;
  readonly highRisk: Pick<HighRiskSettingsStore, 'get'> | undefined;
  readonly confirmations: HighRiskConfirmations;
  readonly log: AgentBrowserLog;
}

/** One action that changes something on a site. */
interface Write {
  readonly tab: AgentTab;
  readonly action: WriteAction;
  readonly args: ActionArguments;
  readonly host: string;
}

/** Blocks high-risk actions that the user has not confirmed. */
export interface HighRiskGate {
  /**
   * Returns the question that the user must answer before the write, or undefined if there is none.
   */
  request(write: Write, target: WriteTarget): Promise<ConfirmationRequest | undefined>;
  /**
   * Rejects a write that needs a confirmation and has none. Returns the inspected element, or
   * undefined if no inspection was necessary.
   */
  assertConfirmed(
    pages: PageHost,
    write: Write,
    signal: AbortSignal,
  ): Promise<WriteTarget | undefined>;
}

export function createHighRiskGate(options: HighRiskGateOptions): HighRiskGate {
  const { siteRules, highRisk, confirmations, log } = options;

  async function settingsInEffect(): Promise<HighRiskSettings> {
    try {
      return (await highRisk?.get()) ?? DEFAULT_HIGH_RISK_SETTINGS;
    } catch (error) {
      log('high-risk settings unavailable; using the defaults', errorClassOf(error));
      return DEFAULT_HIGH_RISK_SETTINGS;
    }
  }

  async function judge(
    { tab, action, args, host }: Write,
    target: WriteTarget | undefined,
    settings: HighRiskSettings,
  ): Promise<readonly HighRiskReason[]> {
    if (!settings.confirm) return [];
    const site = await siteRules?.decide(host, 'write');
    const logContext = `session=${tab.sessionId} host=${host || '-'}`;
    const declared = args.highRisk === true;
    return highRiskReasonsFor({ action, args, target, declared, site, logContext }, settings, log);
  }

  function tell(what: string, { tab, action, host }: Write, reasons: readonly HighRiskReason[]) {
    const kinds = reasons.map(({ kind }) => kind).join();
    log(`${what}; session=${tab.sessionId} action=${action} host=${host || '-'} reasons=${kinds}`);
  }

  return Object.freeze<HighRiskGate>({
    async request(write, target) {
      const reasons = await judge(write, target, await settingsInEffect());
      if (reasons.length === 0) return undefined;
      const { impact } = write.args;
      const impactText = isText(impact) ? impact.replace(/\s+/g, ' ').trim() : undefined;
      const request = confirmations.issue(subjectOf(write, target), target, reasons, impactText);
      tell('high-risk confirmation opened', write, reasons);
      return request;
    },

    async assertConfirmed(pages, write, signal) {
      const { tab, action, args } = write;
      const inspect = () => inspectWriteTarget({ host: pages, tab, signal }, action, args);
      let target: WriteTarget | undefined;
      if (args.confirmation !== undefined) {
        target = await inspect();
        if (confirmations.consume(args.confirmation, subjectOf(write, target))) return target;
      }
      const settings = await settingsInEffect();
      if (!settings.confirm) return target;
      if (writeNeedsInspection(action, args)) target ??= await inspect();
      else if (args.highRisk !== true) return target;
      const reasons = await judge(write, target, settings);
      if (reasons.length === 0) return target;
      tell('high-risk action refused without confirmation', write, reasons);
      throw new AgentBrowserError(
        'confirmation-required',
        `this ${action} is high-risk (${reasons.map(describeReason).join('; ')}) and needs the user's confirmation, which it did not have (or the page changed since it was given). Nothing was done. Do not retry it in another way; if the user still wants it, ask them first.`,
      );
    },
  });
}

function subjectOf({ tab, action, args, host }: Write, target: WriteTarget): ConfirmationSubject {
  return {
    sessionId: tab.sessionId,
    action,
    host: siteHostOf(host),
    target: confirmationTargetOf(action, args, target),
  };
}

function describeReason(reason: HighRiskReason): string {
  switch (reason.kind) {
    case 'form-submit':
      return 'it submits a form';
    case 'keyword':
      return `the element's name contains the high-risk word "${reason.keyword}"`;
    case 'declared':
      return 'you marked it high-risk';
  }
}
