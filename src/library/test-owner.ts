import type { CurrentOwner } from './records.ts';

/** Creates the owner of a file space for tests. */
export function createTestOwner() {
  let controller = new AbortController();
  const ownerOf = (userId: string): CurrentOwner => ({
    slug: 'juniper',
    userId,
    signal: controller.signal,
  });
  let current: CurrentOwner | null = ownerOf('mei');
  return {
    owner: () => current,
    /** Null signs out. */
    signInAs(userId: string | null) {
      if (userId === (current?.userId ?? null)) return;
      const former = controller;
      controller = new AbortController();
      current = userId === null ? null : ownerOf(userId);
      former.abort();
    },
  };
}
