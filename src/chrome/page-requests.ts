import { errorClassOf, errorCode } from '../common/errors.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import { isOneOf, isRecord, isText } from '../common/records.ts';
import type { AgentBrowserLog } from '../page-automation/index.ts';
import type { ChromeBridge } from './link/bridge.ts';
import {
  CHROME_PAUSE_ACTIONS,
  type ChromeOpenExtensionSettingsResult,
  type ChromePauseControlResult,
  chromeBridgeChanged,
  chromeBridgeRequests,
  chromeConfirmChanged,
  chromeConfirmRequests,
} from './page-api.ts';
import type { ChromeConfirmBroker } from './session/confirm-broker.ts';
import type { ChromeOperations } from './session/operations.ts';

interface Page {
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
}

const OPEN_MS = 5000;

export function registerChromeBridgeIpcHandlers(
  { requests, push }: Page,
  options: {
    readonly bridge: ChromeBridge;
    /** Resolves with an error message, which is empty on success. */
    readonly reveal: (path: string) => Promise<string>;
    readonly log: AgentBrowserLog;
  },
): void {
  const { bridge, reveal, log } = options;

  requests.handle(chromeBridgeRequests.status, bridge.refresh);
  requests.handle(chromeBridgeRequests.install, bridge.install);
  requests.handle(chromeBridgeRequests.revealExtensionDirectory, async () => ({
    ok: (await reveal(bridge.status().extensionDirectory)) === '',
  }));
  requests.handle(chromeBridgeRequests.switchProfile, ([value]) => {
    const { profileId } = isRecord(value) ? value : {};
    return bridge.switchProfile(profileId);
  });
  requests.handle(chromeBridgeRequests.renameProfile, ([value]) => {
    const { profileId, name } = isRecord(value) ? value : {};
    return bridge.renameProfile(profileId, name);
  });
  requests.handle(chromeBridgeRequests.openExtensionSettings, () =>
    openExtensionSettings(bridge, log),
  );
  bridge.onStatusChange((status) => push(chromeBridgeChanged, status));
}

async function openExtensionSettings(
  bridge: ChromeBridge,
  log: AgentBrowserLog,
): Promise<ChromeOpenExtensionSettingsResult> {
  const connection = bridge.current();
  if (!connection || connection.closed) return { ok: false, code: 'not-connected' };
  try {
    await connection.request('settings.open', {}, AbortSignal.timeout(OPEN_MS));
    return { ok: true };
  } catch (error) {
    log('the extension did not open its settings page', errorClassOf(error));
    const code = errorCode(error);
    if (code === 'unknown-method') return { ok: false, code: 'unsupported' };
    const gone = code === 'extension-disconnected';
    return { ok: false, code: gone ? 'not-connected' : 'unavailable' };
  }
}

export interface ChromePauses {
  readonly operations: Pick<ChromeOperations, 'paused' | 'resume' | 'stop' | 'onChange'>;
  /** Resolves with true if the tab is in front now. */
  readonly bringForward: (sessionId: string, tabId: number) => Promise<boolean>;
}

export function registerChromeConfirmIpcHandlers(
  { requests, push }: Page,
  broker: ChromeConfirmBroker,
  pauses: ChromePauses,
): void {
  const { operations } = pauses;
  requests.handle(chromeConfirmRequests.state, () => ({
    ...broker.state(),
    paused: operations.paused(),
  }));
  requests.handle(chromeConfirmRequests.answer, ([given]) =>
    isRecord(given)
      ? broker.answer(given.id, given.answer, 'desk')
      : { ok: false, code: 'invalid' },
  );
  requests.handle(chromeConfirmRequests.control, ([asked]) => control(pauses, asked));

  broker.onChange(() => push(chromeConfirmChanged));
  let shown = JSON.stringify(operations.paused());
  // Most changes concern only what Chrome shows.
  operations.onChange(() => {
    const paused = JSON.stringify(operations.paused());
    if (paused === shown) return;
    shown = paused;
    push(chromeConfirmChanged);
  });
}

async function control(
  { operations, bringForward }: ChromePauses,
  asked: unknown,
): Promise<ChromePauseControlResult> {
  const { sessionId, action } = isRecord(asked) ? asked : {};
  if (!isText(sessionId) || !isOneOf(CHROME_PAUSE_ACTIONS, action)) {
    return { ok: false, code: 'invalid' };
  }
  const paused = operations.paused().find((pause) => pause.sessionId === sessionId);
  const unknown = { ok: false, code: 'unknown' } as const;
  if (!paused) return unknown;
  if (action !== 'focus') return operations[action](sessionId) ? { ok: true } : unknown;
  if (paused.tabId === null) return unknown;
  const isInFront = await bringForward(sessionId, paused.tabId);
  return isInFront ? { ok: true } : { ok: false, code: 'unavailable' };
}
