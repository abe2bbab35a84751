import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';

/** The only method that is used anywhere: the SHA-256 transformation of RFC 7636. */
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

/** Compares digests: a constant-time comparison fails for texts of different lengths. */
export function verifyState(expected: string | undefined, received: string | undefined): boolean {
  return !!expected && !!received && timingSafeEqual(digest(expected), digest(received));
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest();
}
