import type { Log } from '../common/log.ts';
import type { DownloadedUpdate } from '../platform/index.ts';
import type { UpdateStatus } from './page-api.ts';
import { initialUpdateStatus, reduceUpdateStatus, type UpdateEvent } from './status.ts';

type ReadyStatus = Extract<UpdateStatus, { readonly phase: 'downloaded' }>;

/**
 * State of the update, as it is and as pages see it. A downloaded version can be held while a later
 * one is checked and downloaded. Pages then still see the held version, and it becomes the status
 * again unless the later download succeeds.
 */
export interface UpdateState {
  readonly status: UpdateStatus;
  /** The downloaded version that would be installed, whether held or not. */
  readonly ready: DownloadedUpdate | undefined;
  readonly isReadyHeld: boolean;
  /** Returns the status for pages. */
  shownStatus(): UpdateStatus;
  /** Applies an event. `watched` changes whether the user must see the outcome. */
  transition(event: UpdateEvent, watched?: boolean): void;
  downloaded(update: DownloadedUpdate): void;
  /** Call when the user starts to wait for the outcome. */
  watch(): void;
  holdReady(): void;
  /** Makes the held version the status again. Does nothing without a held version. */
  returnToKeptReady(reason: string): void;
  /** Closes the card of a downloaded version. */
  dismiss(version: string): void;
}

/** Events of a later version that are possible while another one is held. */
const BEHIND_READY_EVENTS: readonly UpdateEvent['type'][] = [
  'check',
  'available',
  'progress',
  'stalled',
  'downloaded',
];

export function createUpdateState(options: {
  readonly currentVersion: string;
  readonly publish: (status: UpdateStatus) => void;
  /** Called when the later version was given up, to end its check and download. */
  readonly onReturn: () => void;
  readonly log: Log;
}): UpdateState {
  const { log } = options;
  const dismissedVersions = new Set<string>();
  let status = initialUpdateStatus(options.currentVersion);
  let readyUpdate: DownloadedUpdate | undefined;
  let keptReady: { readonly status: ReadyStatus; readonly update: DownloadedUpdate } | undefined;

  function shownStatus(): UpdateStatus {
    const shown = keptReady && !status.manual ? keptReady.status : status;
    if (shown.phase !== 'downloaded') return shown;
    return { ...shown, dismissed: dismissedVersions.has(shown.availableVersion) };
  }

  const publish = () => options.publish(shownStatus());

  function transition(event: UpdateEvent, watched?: boolean): void {
    if (keptReady && !BEHIND_READY_EVENTS.includes(event.type)) {
      const code = 'code' in event ? ` code=${event.code}` : '';
      returnToKeptReady(`the later version ended with ${event.type}${code}`);
      return;
    }
    const before = status;
    const next = reduceUpdateStatus(before, event);
    status = watched === undefined ? next : { ...next, manual: watched };
    if (keptReady && status.phase === 'downloaded') {
      const { availableVersion } = keptReady.status;
      log(`version ${status.availableVersion} is ready and replaces ${availableVersion}`);
      keptReady = undefined;
    }
    if (status.phase !== before.phase || (isStalled(status) && !isStalled(before))) logStatus();
    if (!keptReady || status.manual) publish();
  }

  function logStatus(): void {
    const facts = [
      'availableVersion' in status && `version=${status.availableVersion}`,
      'code' in status && `code=${status.code}`,
      isStalled(status) && 'stalled',
      !status.manual && '(background)',
      keptReady && '(behind the ready version)',
    ];
    log(['status', status.phase, ...facts.filter(Boolean)].join(' '));
  }

  function returnToKeptReady(reason: string): void {
    if (!keptReady) return;
    const { update, status: kept } = keptReady;
    keptReady = undefined;
    readyUpdate = update;
    status = { ...kept, manual: status.manual };
    options.onReturn();
    log(`version ${kept.availableVersion} stays ready: ${reason}`);
    publish();
  }

  return Object.freeze<UpdateState>({
    get status() {
      return status;
    },
    get ready() {
      if (keptReady) return keptReady.update;
      return status.phase === 'downloaded' ? readyUpdate : undefined;
    },
    get isReadyHeld() {
      return keptReady !== undefined;
    },
    shownStatus,
    transition,
    downloaded(update) {
      readyUpdate = update;
      transition({ type: 'downloaded', version: update.release.version });
    },
    watch() {
      if (status.manual) return;
      status = { ...status, manual: true };
      publish();
    },
    holdReady() {
      if (status.phase === 'downloaded' && readyUpdate) keptReady = { status, update: readyUpdate };
    },
    returnToKeptReady,
    dismiss(version) {
      const ready = keptReady?.status ?? status;
      if (ready.phase !== 'downloaded' || ready.availableVersion !== version) return;
      if (dismissedVersions.has(version)) return;
      dismissedVersions.add(version);
      log(`card closed: version=${version}; shown again on the next launch or for a later version`);
      publish();
    },
  });
}

function isStalled(status: UpdateStatus): boolean {
  return status.phase === 'downloading' && status.stalled === true;
}
