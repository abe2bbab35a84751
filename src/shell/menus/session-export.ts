import type { AppServices } from '../app-services.ts';
import { showProblem, showUnexpectedError } from '../errors.ts';
import { sessionExportNotReady } from '../texts.ts';

/** The agent's page has it, once it stands. */
const OPEN = `(() => {
  const sessionExport = globalThis.__orvaneAiSessionExport;
  if (typeof sessionExport?.open !== 'function') return false;
  sessionExport.open();
  return true;
})()`;

/** Has the agent's page open what it keeps a session's log with. */
export async function openSessionExport(services: AppServices): Promise<void> {
  const owner = services.window.current;
  try {
    if (await owner?.page.evaluate(OPEN)) return;
  } catch (error) {
    showUnexpectedError(services, error);
    return;
  }
  await showProblem(services, sessionExportNotReady[services.locale()], { owner });
}
