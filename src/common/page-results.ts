import type { PageChannel, PagePush } from './page-channel.ts';
import { isOneOf, isRecord } from './records.ts';
import { createSignal } from './signal.ts';

// Helpers for page globals whose methods never reject, but report errors in their results.

/** Returns a function that subscribes to a push. If one listener throws, the others still run. */
export function createChangeSubscription(channel: PageChannel, push: PagePush<[]>, what: string) {
  const changed = createSignal<[]>((error) =>
    console.error(`[Orvane AI] ${what} listener failed`, error),
  );
  channel.subscribe(push, changed.emit);
  return changed.subscribe;
}

/** Sends a request and validates its result. Every failure becomes a result with an error code. */
export async function requestResult<Success, Code extends string>(
  send: () => Promise<unknown>,
  codes: readonly Code[],
  parse: (value: Readonly<Record<string, unknown>>) => Success | undefined,
): Promise<Success | { readonly ok: false; readonly code: Code | 'unavailable' }> {
  try {
    const value = await send();
    if (isRecord(value) && value.ok === true) {
      const success = parse(value);
      if (success) return success;
    } else if (isRecord(value) && isOneOf(codes, value.code)) {
      return { ok: false, code: value.code };
    }
  } catch {}
  return { ok: false, code: 'unavailable' };
}
