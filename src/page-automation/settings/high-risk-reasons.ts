import type { ActionArguments } from '../actions/page-host.ts';
import type { WriteAction } from '../actions/write-actions.ts';
import { keywordNamesOf, type WriteTarget } from '../actions/write-target.ts';
import type { AgentBrowserLog } from '../log.ts';
import {
  describeHighRiskDecision,
  type HighRiskFacts,
  type HighRiskReason,
  judgeHighRisk,
} from './high-risk-judgement.ts';
import type { HighRiskSettings } from './high-risk-settings.ts';
import type { SiteDecision } from './site-access.ts';

/** An action that would change something on a page. */
export interface PendingWrite {
  readonly action: WriteAction;
  readonly args: ActionArguments;
  /** Undefined if the element did not need an inspection. */
  readonly target: WriteTarget | undefined;
  /** True if the agent itself has marked the action as high-risk. */
  readonly declared: boolean;
  /** Decision of the website rules on this action. */
  readonly site: SiteDecision | undefined;
  /** Identifies the page in the log, for example "session=a1 host=shop.test". */
  readonly logContext: string;
}

/**
 * Returns the reasons for asking the user before the action. Empty if no confirmation is needed.
 */
export function highRiskReasonsFor(
  { action, args, target, declared, site, logContext }: PendingWrite,
  settings: HighRiskSettings,
  log: AgentBrowserLog,
): readonly HighRiskReason[] {
  const facts: HighRiskFacts = {
    action,
    names: target ? keywordNamesOf(action, args, target) : [],
    submitsForm: target?.submitsForm === true,
    declared,
    tier: site?.kind === 'allow' ? site.rule?.tier : undefined,
  };
  const reasons = judgeHighRisk(settings, facts);
  log(`high-risk decided; ${logContext} ${describeHighRiskDecision(settings, facts, reasons)}`);
  return reasons;
}
