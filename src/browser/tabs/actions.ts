import { AGENT_SNAPSHOT_ACTIONS, AGENT_TABLE_ACTIONS } from '../../page-automation/index.ts';
import { AGENT_INPUT_ACTIONS } from '../actions/input-actions.ts';
import { AGENT_PAGE_ACTIONS } from '../actions/page-actions.ts';
import type { AgentTabAction } from './agent-tab.ts';
import { handoff } from './handoff.ts';
import { navigate } from './navigate.ts';

/** Maps names to the actions that the agent can use in its tab. */
export const ACTIONS: ReadonlyMap<string, AgentTabAction> = new Map(
  Object.entries<AgentTabAction>({
    ...AGENT_INPUT_ACTIONS,
    ...AGENT_PAGE_ACTIONS,
    ...AGENT_SNAPSHOT_ACTIONS,
    ...AGENT_TABLE_ACTIONS,
    navigate,
    handoff,
  }),
);
