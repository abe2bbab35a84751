import { isText } from '../common/records.ts';
import { decideSiteAccess } from '../page-automation/settings/site-access.ts';
import { Refusal } from './refusal.ts';
import type { SiteSettings } from './site-settings.ts';

/** Commands that neither read nor change a page, or that leave it. */
const ALWAYS_ALLOWED = new Set([
  'Emulation.setFocusEmulationEnabled',
  'Emulation.setScriptExecutionDisabled',
  'Inspector.enable',
  'Page.addScriptToEvaluateOnNewDocument',
  'Page.enable',
  'Page.getNavigationHistory',
  'Page.handleJavaScriptDialog',
  'Page.navigate',
  'Page.navigateToHistoryEntry',
  'Page.setInterceptFileChooserDialog',
  'Page.stopScreencast',
]);
/**
 * Input events that are allowed where the agent may only read. A pressed key or button must be
 * released on any page.
 */
const HARMLESS_INPUT = new Set(['mouseMoved', 'mouseWheel', 'mouseReleased', 'keyUp']);

export const isSiteBlocked = ({ rules }: SiteSettings, address: string): boolean =>
  rules.length > 0 && decideSiteAccess(rules, hostOf(address), 'read').kind === 'deny';

/**
 * Throws if the user's website rules forbid the command on this page, even if the app would allow
 * it.
 */
export function assertSiteAllowed(
  settings: SiteSettings,
  address: string,
  method: string,
  parameters: Readonly<Record<string, unknown>>,
): void {
  const { url, type } = parameters;
  if (method === 'Page.navigate' && isText(url) && isSiteBlocked(settings, url)) {
    throw new Refusal('site-blocked');
  }
  if (ALWAYS_ALLOWED.has(method)) return;
  const acts =
    method === 'DOM.setFileInputFiles' ||
    (method.startsWith('Input.') && !HARMLESS_INPUT.has(String(type)));
  const decision = decideSiteAccess(settings.rules, hostOf(address), acts ? 'write' : 'read');
  if (decision.kind === 'deny') throw new Refusal(decision.code);
}

function hostOf(address: string): string {
  return URL.parse(address)?.hostname ?? '';
}
