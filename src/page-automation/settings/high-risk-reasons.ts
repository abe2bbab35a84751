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

/** One write, as far as it is known before it is done. */
export interface PendingWrite {
  readonly action: WriteAction;
  readonly values: ActionArguments;
  /** Absent where nobody had to look at it. */
  readonly target: WriteTarget | undefined;
  /** The agent itself calls the write high-risk. */
  readonly declared: boolean;
  /** Of the rules for websites, on this write. */
  readonly site: SiteDecision | undefined;
  /** Names the page in the log, such as "session=a1 host=shop.test". */
  readonly place: string;
}

/** Why a person must be asked before the write, in whichever browser; empty when nobody needs to be. */
export function highRiskReasonsFor(
  { action, values, target, declared, site, place }: PendingWrite,
  settings: HighRiskSettings,
  log: AgentBrowserLog,
): readonly HighRiskReason[] {
  const facts: HighRiskFacts = {
    action,
    names: target ? keywordNamesOf(action, values, target) : [],
    submitsForm: target?.submitsForm === true,
    declared,
    tier: site?.kind === 'allow' ? site.rule?.tier : undefined,
  };
  const reasons = judgeHighRisk(settings, facts);
  log(`high-risk decided; ${place} ${describeHighRiskDecision(settings, facts, reasons)}`);
  return reasons;
}
