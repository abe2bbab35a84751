import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { PageRequest, PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import type { CreditUsageReader } from './gateway/credit-usage.ts';
import type { GatewayStatusService } from './gateway/status.ts';
import {
  type Acknowledgement,
  creditUsageRequests,
  gatewayStatusRequests,
  loginRequests,
  sessionChanged,
  sessionRequests,
} from './page-api.ts';
import type { SessionManager } from './session.ts';
import { sessionSnapshot } from './session-snapshot.ts';
import type { SignInGate } from './sign-in-gate.ts';
import type { SignOut, SignOutGesture } from './sign-out.ts';

/**
 * Handles the requests of pages about the account, and tells pages when the session has changed.
 */
export function registerAccountRequests(options: {
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  readonly session: SessionManager;
  readonly signInGate: SignInGate;
  readonly signOut: Pick<SignOut, 'signOutAndReturnToGate'>;
  readonly gatewayStatus: GatewayStatusService;
  readonly creditUsage: CreditUsageReader;
  readonly clipboard: { writeText(text: string): Promise<void> };
  readonly locale: () => Language;
  readonly appVersion: string;
  readonly log: Log;
}): void {
  const { requests, session, signInGate, signOut, gatewayStatus, creditUsage, log } = options;

  requests.handle(loginRequests.start, () => {
    signInGate.resolveLoginAction({ type: 'start' });
    return { ok: true };
  });
  requests.handle(loginRequests.cancel, () => {
    signInGate.resolveLoginAction({ type: 'cancel' });
    return { ok: true };
  });
  requests.handle(loginRequests.copyLink, async () => {
    const state = session.getState();
    if (state.status !== 'awaiting-browser') return { ok: false };
    try {
      await options.clipboard.writeText(state.authorizeUrl);
    } catch {
      // The error is not logged, because its message may contain the link.
      log('[desktop] sign-in gate: the sign-in link could not be copied');
      return { ok: false };
    }
    log('[desktop] sign-in gate: sign-in link copied to the clipboard');
    return { ok: true };
  });

  requests.handle(sessionRequests.state, () =>
    sessionSnapshot(session.getState(), options.locale(), options.appVersion),
  );
  handleGesture(sessionRequests.signOut, 'sign-out');
  handleGesture(sessionRequests.eraseLocalData, 'erase');
  session.subscribe(() => options.push(sessionChanged));

  requests.handle(gatewayStatusRequests.read, gatewayStatus.read);
  requests.handle(gatewayStatusRequests.retry, gatewayStatus.retry);
  requests.handle(creditUsageRequests.read, creditUsage.read);

  function handleGesture(request: PageRequest<[], Acknowledgement>, gesture: SignOutGesture): void {
    requests.handle(request, (values) => {
      if (values.length > 0) throw new TypeError(`${request.channel} takes no arguments`);
      void signOut.signOutAndReturnToGate(gesture);
      return { ok: true };
    });
  }
}
