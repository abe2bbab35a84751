import type { UpdateStatus } from '../../updates/page-api.ts';

/** The installation of an update, after the user has clicked its button. */
export interface Installation {
  /** True from the click until the app restarts, or the installation has failed. */
  readonly running: boolean;
  start(): Promise<void>;
  /** Call with each new status of the update. */
  setStatus(status: UpdateStatus): void;
}

/** `render` is called when `running` has changed. */
export function createInstallation(
  install: () => Promise<unknown>,
  render: () => void,
): Installation {
  let running = false;
  return {
    get running() {
      return running;
    },
    async start() {
      if (running) return;
      running = true;
      render();
      try {
        await install();
      } catch (error) {
        running = false;
        render();
        console.error('[updater] unable to install update', error);
      }
    },
    setStatus({ phase }) {
      if (phase !== 'downloaded') running = false;
    },
  };
}
