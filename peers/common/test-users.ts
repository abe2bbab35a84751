/**
 * A user of the stand-in servers. Two can sign in. Each of the others is rejected for a different
 * reason.
 */
export interface TestUser {
  readonly id: string;
  readonly firstName: string;
  readonly lastName: string;
  readonly organizations: readonly Organization[];
  /** Absent if the user is not invited to any workspace. */
  readonly workspace?: { readonly slug: string; readonly name: string };
}

export interface Organization {
  readonly id: string;
  readonly name: string;
}

const juniper: Organization = { id: 'org-juniper', name: 'Juniper Works' };
const harbour: Organization = { id: 'org-harbour', name: 'Harbour Studio' };
const workspace = { slug: 'juniper', name: 'Juniper Works' };
/** Every user with a workspace can also use this one, for tests that change a user's workspace. */
export const NEW_WORKSPACE = { slug: 'birch', name: 'Birch Works' };

export const TEST_USERS: readonly TestUser[] = [
  { id: 'mei', firstName: 'Mei', lastName: 'Lin', organizations: [juniper], workspace },
  { id: 'jonas', firstName: 'Jonas', lastName: 'Berg', organizations: [juniper], workspace },
  { id: 'tomas', firstName: 'Tomas', lastName: 'Rey', organizations: [juniper] },
  { id: 'amara', firstName: 'Amara', lastName: 'Obi', organizations: [] },
  { id: 'noor', firstName: 'Noor', lastName: 'Haddad', organizations: [juniper, harbour] },
];

export function findTestUser(id: unknown): TestUser | undefined {
  return TEST_USERS.find((user) => user.id === id);
}

export function emailOf({ id }: TestUser): string {
  return `${id}@orvane.example`;
}

export function fullName({ firstName, lastName }: TestUser): string {
  return `${firstName} ${lastName}`;
}
