import type { PageChannel } from '../common/page-channel.ts';
import { createChangeSubscription, requestResult } from '../common/page-results.ts';
import { createSignal } from '../common/signal.ts';
import { isAgentHandoffReason } from '../page-automation/handoff.ts';
import type { ChromeBridgeStatus } from './link/status.ts';
import {
  chromeBridgeChanged,
  chromeBridgeRequests,
  chromeConfirmChanged,
  chromeConfirmRequests,
} from './page-api.ts';
import { parseChromeBridgeStatus } from './parse-bridge-status.ts';
import { parseChromeConfirmState } from './parse-confirm-state.ts';

/** The page global `ravkDesktop.chromeBridge`. Its methods never reject. */
export function createChromeBridgeBridge(channel: PageChannel) {
  const changed = createSignal<[ChromeBridgeStatus]>((error) =>
    console.error('[Orvane AI] chrome bridge listener failed', error),
  );
  channel.subscribe(chromeBridgeChanged, (pushed) => {
    const status = parseChromeBridgeStatus(pushed);
    if (status) changed.emit(status);
  });
  const withStatus = (value: Readonly<Record<string, unknown>>) => {
    const status = parseChromeBridgeStatus(value.status);
    return status && { ok: true as const, status };
  };
  const switched = (ask: () => Promise<unknown>) =>
    requestResult(ask, ['unknown-profile', 'invalid-name'], withStatus);

  return Object.freeze({
    async status() {
      const status = await channel.request(chromeBridgeRequests.status).catch(() => undefined);
      return parseChromeBridgeStatus(status);
    },
    install: () =>
      requestResult(
        () => channel.request(chromeBridgeRequests.install),
        ['unsupported-platform', 'write-failed'],
        withStatus,
      ),
    async revealExtensionDirectory() {
      const { ok } = await requestResult(
        () => channel.request(chromeBridgeRequests.revealExtensionDirectory),
        [],
        () => ({ ok: true }),
      );
      return { ok };
    },
    switchProfile: (profileId: string) =>
      switched(() =>
        channel.request(chromeBridgeRequests.switchProfile, { profileId: String(profileId) }),
      ),
    renameProfile: (profileId: string, name: string) =>
      switched(() =>
        channel.request(chromeBridgeRequests.renameProfile, {
          profileId: String(profileId),
          name: String(name),
        }),
      ),
    openExtensionSettings: () =>
      requestResult(
        () => channel.request(chromeBridgeRequests.openExtensionSettings),
        ['not-connected', 'unsupported'],
        () => ({ ok: true as const }),
      ),
    onChange: changed.subscribe,
  });
}

/** The page global `ravkDesktop.chromeConfirm`. Its methods never reject. */
export function createChromeConfirmBridge(channel: PageChannel) {
  return Object.freeze({
    async state() {
      const state = await channel.request(chromeConfirmRequests.state).catch(() => undefined);
      return parseChromeConfirmState(state, isAgentHandoffReason);
    },
    answer: (id: string, answer: string) =>
      requestResult(
        () => channel.request(chromeConfirmRequests.answer, { id, answer }),
        ['answered', 'unknown', 'invalid'],
        () => ({ ok: true as const }),
      ),
    control: (sessionId: string, action: string) =>
      requestResult(
        () => channel.request(chromeConfirmRequests.control, { sessionId, action }),
        ['unknown', 'invalid'],
        () => ({ ok: true as const }),
      ),
    onChange: createChangeSubscription(channel, chromeConfirmChanged, 'Chrome confirmation'),
  });
}
