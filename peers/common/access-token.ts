import { randomUUID } from 'node:crypto';
import { findTestUser, type TestUser } from './test-users.ts';

/** Whom the tokens of a sign-in are for. */
const APP = 'app';

/**
 * An access token names its person, its end, and whom it is for, so that each server can read it alone.
 * Nothing signs it: these servers guard nothing.
 */
export function issueAccessToken(
  person: TestUser,
  lifetimeSeconds: number,
  audience = APP,
): string {
  const expiresAt = Date.now() + lifetimeSeconds * 1000;
  return [person.id, expiresAt, encode(audience), randomUUID()].join('.');
}

/** Whose token it is, while it is valid. */
export function readAccessToken(token: string | undefined, audience = APP): TestUser | undefined {
  const [person, expiresAt, encoded] = token?.split('.') ?? [];
  return encoded === encode(audience) && Number(expiresAt) > Date.now()
    ? findTestUser(person)
    : undefined;
}

function encode(audience: string): string {
  return Buffer.from(audience).toString('base64url');
}
