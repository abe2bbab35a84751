import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { discardBody } from '../../common/discard-body.ts';
import { isRecord, isText, parseJsonObject } from '../../common/records.ts';
import { createHarnessApi, type HarnessAccess } from '../../harness/index.ts';

/**
 * Returns the working directory of an agent's session, or undefined for an unknown session. Rejects
 * if the harness request fails.
 */
export type SessionCwd = (sessionId: string) => Promise<string | undefined>;

const TIMEOUT_MS = 10_000;

export function createHarnessSessionCwd(harness: HarnessAccess): SessionCwd {
  const post = createHarnessApi({ ...harness, timeoutMs: TIMEOUT_MS });

  return async (sessionId) => {
    if (harness.harnessUrl() === undefined) return undefined;
    const response = await post('/api/session/list', {
      type: 'client-request',
      rpcId: randomUUID(),
      method: 'session/list',
      payload: { args: { _request: {} } },
    });
    if (!response.ok) {
      discardBody(response);
      throw new Error(`Harness session/list answered HTTP ${response.status}`);
    }
    const session = itemsOf(await response.text()).find(
      (item) => isRecord(item) && item.sessionId === sessionId,
    );
    const cwd = isRecord(session) ? session.cwd : undefined;
    return isText(cwd) && isAbsolute(cwd) ? cwd : undefined;
  };
}

function itemsOf(text: string): readonly unknown[] {
  const result = parseJsonObject(text)?.result;
  if (isRecord(result) && result.ok === false) {
    const { code, message } = isRecord(result.error) ? result.error : {};
    const why = isText(message) ? `: ${message}` : '';
    throw new Error(`Harness session/list refused (${isText(code) ? code : 'unknown'})${why}`);
  }
  const value = isRecord(result) && result.ok === true ? result.value : undefined;
  if (isRecord(value) && Array.isArray(value.items)) return value.items;
  throw new Error('Harness session/list answered an unexpected shape');
}
