import type { PageChannel, PagePush } from './page-channel.ts';
import { isOneOf, isRecord } from './records.ts';
import { createSignal } from './signal.ts';

// For globals whose methods never reject: what went wrong is an answer too.

/** Told without a value; a listener that throws keeps no other from hearing of it. */
export function createChangeSubscription(channel: PageChannel, push: PagePush<[]>, what: string) {
  const changed = createSignal<[]>((error) =>
    console.error(`[Orvane AI] ${what} listener failed`, error),
  );
  channel.subscribe(push, changed.emit);
  return changed.subscribe;
}

/** What the main process answers, as far as the page can rely on it. */
export async function requestResult<Success, Code extends string>(
  ask: () => Promise<unknown>,
  codes: readonly Code[],
  parse: (value: Readonly<Record<string, unknown>>) => Success | undefined,
): Promise<Success | { readonly ok: false; readonly code: Code | 'unavailable' }> {
  try {
    const value = await ask();
    if (isRecord(value) && value.ok === true) {
      const success = parse(value);
      if (success) return success;
    } else if (isRecord(value) && isOneOf(codes, value.code)) {
      return { ok: false, code: value.code };
    }
  } catch {}
  return { ok: false, code: 'unavailable' };
}
