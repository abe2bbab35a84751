import { showProblem, showUnexpectedError } from '../errors.ts';
import type { House } from '../house.ts';
import { sessionExportNotReady } from '../texts.ts';

/** The agent's page has it, once it stands. */
const OPEN = `(() => {
  const sessionExport = globalThis.__orvaneAiSessionExport;
  if (typeof sessionExport?.open !== 'function') return false;
  sessionExport.open();
  return true;
})()`;

/** Has the agent's page open what it keeps a session's log with. */
export async function openSessionExport(house: House): Promise<void> {
  const owner = house.window.current;
  try {
    if (await owner?.page.evaluate(OPEN)) return;
  } catch (error) {
    showUnexpectedError(house, error);
    return;
  }
  await showProblem(house, sessionExportNotReady[house.locale()], { owner });
}
