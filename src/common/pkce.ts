import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';

/** The only method that the app supports: SHA-256, as defined in RFC 7636. */
export const CODE_CHALLENGE_METHOD = 'S256';
const VERIFIER_BYTES = 32;
const STATE_BYTES = 16;

export function createCodeVerifier(): string {
  return randomBytes(VERIFIER_BYTES).toString('base64url');
}

export function createCodeChallenge(verifier: string): string {
  return digest(verifier).toString('base64url');
}

export function createState(): string {
  return randomBytes(STATE_BYTES).toString('base64url');
}

/** Compares hashes, because `timingSafeEqual` throws for texts of different lengths. */
export function verifyState(expected: string | undefined, received: string | undefined): boolean {
  return !!expected && !!received && timingSafeEqual(digest(expected), digest(received));
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest();
}
