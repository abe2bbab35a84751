/**
 * Somebody whom the stand-in servers know. Two can sign in; each of the others is refused for a reason
 * of their own.
 */
export interface TestUser {
  readonly id: string;
  readonly firstName: string;
  readonly lastName: string;
  readonly organizations: readonly Organization[];
  /** Absent: invited to none. */
  readonly workspace?: { readonly slug: string; readonly name: string };
}

export interface Organization {
  readonly id: string;
  readonly name: string;
}

const juniper: Organization = { id: 'org-juniper', name: 'Juniper Works' };
const harbour: Organization = { id: 'org-harbour', name: 'Harbour Studio' };
const workspace = { slug: 'juniper', name: 'Juniper Works' };
/** Open to whoever has one, should it become theirs. */
export const NEW_WORKSPACE = { slug: 'birch', name: 'Birch Works' };

export const TEST_USERS: readonly TestUser[] = [
  { id: 'mei', firstName: 'Mei', lastName: 'Lin', organizations: [juniper], workspace },
  { id: 'jonas', firstName: 'Jonas', lastName: 'Berg', organizations: [juniper], workspace },
  { id: 'tomas', firstName: 'Tomas', lastName: 'Rey', organizations: [juniper] },
  { id: 'amara', firstName: 'Amara', lastName: 'Obi', organizations: [] },
  { id: 'noor', firstName: 'Noor', lastName: 'Haddad', organizations: [juniper, harbour] },
];

export function findTestUser(id: unknown): TestUser | undefined {
  return TEST_USERS.find((person) => person.id === id);
}

export function emailOf({ id }: TestUser): string {
  return `${id}@orvane.example`;
}

export function fullName({ firstName, lastName }: TestUser): string {
  return `${firstName} ${lastName}`;
}
