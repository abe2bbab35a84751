import { randomUUID } from 'node:crypto';
import { findPerson, type Person } from './people.ts';

/**
 * An access token names its person and its end, so that each server can read it alone. Nothing signs
 * it: these servers guard nothing.
 */
export function issueAccessToken(person: Person, lifetimeSeconds: number): string {
  return [person.id, Date.now() + lifetimeSeconds * 1000, randomUUID()].join('.');
}

/** Whose token it is, while it is valid. */
export function readAccessToken(token: string | undefined): Person | undefined {
  const [person, expiresAt] = token?.split('.') ?? [];
  return Number(expiresAt) > Date.now() ? findPerson(person) : undefined;
}
