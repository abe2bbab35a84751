import { randomUUID } from 'node:crypto';
import { findTestUser, type TestUser } from './test-users.ts';

/** The audience of the tokens that a sign-in returns. */
const APP = 'app';

/**
 * Returns a token that contains the user, the expiry time and the audience, so that every stand-in
 * can read it. It is not signed, because these servers protect nothing.
 */
export function issueAccessToken(user: TestUser, lifetimeSeconds: number, audience = APP): string {
  const expiresAt = Date.now() + lifetimeSeconds * 1000;
  return [user.id, expiresAt, encode(audience), randomUUID()].join('.');
}

/** Returns the token's user, or undefined if it has expired or is for another audience. */
export function readAccessToken(token: string | undefined, audience = APP): TestUser | undefined {
  const [user, expiresAt, encoded] = token?.split('.') ?? [];
  return encoded === encode(audience) && Number(expiresAt) > Date.now()
    ? findTestUser(user)
    : undefined;
}

function encode(audience: string): string {
  return Buffer.from(audience).toString('base64url');
}
