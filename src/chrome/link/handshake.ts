import { createHmac, randomBytes } from 'node:crypto';
import { matchesSecret } from '../../common/loopback-server.ts';
import { isRecord, isText } from '../../common/records.ts';

// Handshake between the app and the native messaging host. Both prove that they know the secret, by
// signing the other's challenge.

const HOST_PROTOCOL = 2;
const CHALLENGE = /^[0-9a-f]{64}$/;
const EXTENSION_ORIGIN = /^chrome-extension:\/\/[a-p]{32}\/$/;

/** Returns 64 random hexadecimal digits. */
export const createSecret = (): string => randomBytes(32).toString('hex');

export interface HostHello {
  readonly challenge: string;
  /** The origin of the extension that started the host. */
  readonly callerOrigin?: string;
}

export const hostHello = (challenge: string, callerOrigin: string | undefined) => ({
  type: 'host-hello',
  hostProtocol: HOST_PROTOCOL,
  challenge,
  ...(callerOrigin !== undefined && { callerOrigin }),
});

export function parseHostHello(value: unknown): HostHello | undefined {
  if (!isRecord(value) || value.type !== 'host-hello') return undefined;
  const { hostProtocol, challenge, callerOrigin } = value;
  if (hostProtocol !== HOST_PROTOCOL || !isText(challenge) || !CHALLENGE.test(challenge)) {
    return undefined;
  }
  const isExtension = isText(callerOrigin) && EXTENSION_ORIGIN.test(callerOrigin);
  return { challenge, ...(isExtension && { callerOrigin }) };
}

type Side = 'desk' | 'host';

/**
 * Signs a challenge. The signed text names the side, so that a proof cannot be sent back to its
 * sender as the other side's proof.
 */
export function channelProof(secret: string, side: Side, challenge: string): string {
  const text = `orvane chrome channel\n${side}\n${challenge}`;
  return createHmac('sha256', secret).update(text).digest('hex');
}

export function isValidProof(
  value: unknown,
  secret: string,
  side: Side,
  challenge: string,
): boolean {
  if (!isRecord(value) || value.type !== `${side}-proof` || !isText(value.proof)) return false;
  return matchesSecret(value.proof, channelProof(secret, side, challenge));
}
