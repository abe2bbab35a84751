import type { CurrentOwner } from './records.ts';

/** Creates the owner of a file space for tests. */
export function createTestOwner() {
  let controller = new AbortController();
  const ownerOf = (userId: string): CurrentOwner => ({
    slug: 'juniper',
    ...(userId && { userId }),
    signal: controller.signal,
  });
  let current: CurrentOwner | null = ownerOf('mei');
  return {
    owner: () => current,
    /** Null signs out. With an empty id, the server names the user only after sign-in. */
    signInAs(userId: string | null) {
      if (userId === (current?.userId ?? null)) return;
      if (userId && current && !current.userId) {
        current = ownerOf(userId);
        return;
      }
      const former = controller;
      controller = new AbortController();
      current = userId === null ? null : ownerOf(userId);
      former.abort();
    },
  };
}
