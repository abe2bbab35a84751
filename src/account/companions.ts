import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';

/** What belongs to the person who is signed in, and follows them in and out. */
export interface Companion {
  /** What it does at a sign-out, as the log calls it: "clearing connector credentials". */
  readonly parting: string;
  /** Somebody was let in by the sign-in page. Not waited for: what fails is told in the log. */
  enter?(): Promise<void>;
  /** Somebody signs out, and can still be recognised by the servers. */
  leave?(): Promise<void>;
  /** They have signed out. */
  forget?(): Promise<void>;
}

export interface Companions {
  join(companion: Companion): void;
  enter(): void;
  /** Settles when each has done its part. What fails is told in the log, and keeps no other back. */
  leave(): Promise<void>;
  forget(): Promise<void>;
}

export function createCompanions(log: Log): Companions {
  const companions: Companion[] = [];

  async function part(
    step: 'leave' | 'forget',
    describe: (what: string, reason: string) => string,
  ): Promise<void> {
    const parts = companions.map(async (companion) => {
      try {
        await companion[step]?.();
      } catch (error) {
        const line = describe(companion.parting, describeError(error));
        log(`[desktop] sign-out: ${line}`);
      }
    });
    await Promise.all(parts);
  }

  return Object.freeze<Companions>({
    join: (companion) => void companions.push(companion),
    enter() {
      for (const companion of companions) {
        companion
          .enter?.()
          .catch((error) => log(`[desktop] after the sign-in: ${describeError(error)}`));
      }
    },
    leave: () => part('leave', (what, reason) => `${what} failed (${reason})`),
    forget: () => part('forget', (what, reason) => `${what} failed: ${reason}`),
  });
}
