import { STARTUP_FAILURE_ACTIONS } from '../account/page-api.ts';
import type { PageChannel } from '../common/page-channel.ts';
import { isOneOf, isRecord, isText } from '../common/records.ts';
import {
  type ActionOutcome,
  STARTUP_FAILURE_KINDS,
  startupFailureRequests,
} from '../shell/page-api.ts';
import type {
  StartupFailureActionLabel,
  StartupFailureViewModel,
} from '../shell/startup-failure/view.ts';

/** Creates the page global `ravkStartupFailure`. */
export function createStartupFailureBridge(channel: PageChannel) {
  return Object.freeze({
    model: async () => parseViewModel(await channel.request(startupFailureRequests.model)),
    async action(action: unknown): Promise<ActionOutcome> {
      if (!isOneOf(STARTUP_FAILURE_ACTIONS, action)) return { ok: false };
      const result: unknown = await channel.request(startupFailureRequests.action, action);
      return parseOutcome(result);
    },
  });
}

function parseOutcome(value: unknown): ActionOutcome {
  if (!isRecord(value)) return { ok: false };
  const { ok, message, tone } = value;
  return {
    ok: ok === true,
    ...(isText(message) && { message }),
    ...(isOneOf(['info', 'error'], tone) && { tone }),
  };
}

/** Returns undefined if any member is invalid, so that the page shows everything or nothing. */
function parseViewModel(value: unknown): StartupFailureViewModel | undefined {
  if (!isRecord(value) || !isRecord(value.details) || !isRecord(value.actions)) return undefined;
  const { locale, kind, title, summary, hint, retriedNotice, detailsLabel } = value;
  const { actionFailedNotice } = value;
  const { message, logTail } = value.details;
  const retry = parseActionLabel(value.actions.retry);
  const exportDiagnostics = parseActionLabel(value.actions.exportDiagnostics);
  const quit = parseActionLabel(value.actions.quit);
  if (
    !isOneOf(['zh', 'en'], locale) ||
    !isOneOf(STARTUP_FAILURE_KINDS, kind) ||
    !isText(title) ||
    !isText(summary) ||
    !(hint === undefined || isText(hint)) ||
    !(retriedNotice === undefined || isText(retriedNotice)) ||
    !isText(detailsLabel) ||
    !isText(message) ||
    !(Array.isArray(logTail) && logTail.every(isText)) ||
    !retry ||
    !exportDiagnostics ||
    !quit ||
    !isText(actionFailedNotice)
  ) {
    return undefined;
  }
  return {
    locale,
    kind,
    title,
    summary,
    ...(hint !== undefined && { hint }),
    ...(retriedNotice !== undefined && { retriedNotice }),
    detailsLabel,
    details: { message, logTail },
    actions: { retry, exportDiagnostics, quit },
    actionFailedNotice,
  };
}

function parseActionLabel(value: unknown): StartupFailureActionLabel | undefined {
  if (!isRecord(value)) return undefined;
  const { label, busyLabel } = value;
  return isText(label) && isText(busyLabel) ? { label, busyLabel } : undefined;
}
