import type { AgentTab } from './agent-tab.ts';

const NO_PRINTING = { source: 'print = () => {}', runImmediately: true };

/**
 * A page can ask for a file, or to be printed, in a dialog that lies over the whole window and takes the
 * keyboard. Nobody expects one from a page that the agent works in: a person who types elsewhere would
 * answer it, and the agent's clicks would be lost behind it.
 */
export async function attachQuietly(tab: AgentTab, signal?: AbortSignal): Promise<void> {
  await tab.cdp.attach(tab.target, signal);
  tell(tab, 'Page.enable', {});
  tell(tab, 'Page.addScriptToEvaluateOnNewDocument', NO_PRINTING);
  setFileDialogs(tab);
}

/** To be called whenever the holder changes: a person chooses files there as in any browser. */
export function setFileDialogs(tab: AgentTab): void {
  const enabled = tab.holder === 'agent';
  tell(tab, 'Page.setInterceptFileChooserDialog', { enabled, cancel: true });
}

/** Holds for all that is sent later. It fails only for a page that is gone. */
function tell({ cdp, target }: AgentTab, method: string, parameters: object): void {
  cdp.send(target, method, parameters).catch(() => {});
}
