import { describeError } from '../../common/errors.ts';
import type { NotificationText } from '../../platform/index.ts';
import type { Ground } from '../ground.ts';

/**
 * The one way in which any part of the app shows a notification. False: this system has none. A click on it
 * counts while somebody is signed in: whoever signs in next may be somebody else.
 */
export type NotificationPresenter = (
  text: NotificationText,
  onClick: () => void,
  onSettled?: (outcome: NotificationOutcome) => void,
) => boolean;

export type NotificationOutcome =
  { readonly shown: true } | { readonly shown: false; readonly error: string };

export function createNotificationPresenter({
  platform: { notifications },
  wall,
}: {
  readonly platform: Pick<Ground['platform'], 'notifications'>;
  readonly wall: Pick<Ground['wall'], 'admitted'>;
}): NotificationPresenter {
  return (text, onClick, onSettled = () => {}) => {
    if (!notifications.supported) return false;
    notifications.show(text).then(
      ({ ended }) => {
        onSettled({ shown: true });
        void ended.then((how) => how === 'clicked' && wall.admitted && onClick());
      },
      (error) => onSettled({ shown: false, error: describeError(error) || 'unknown error' }),
    );
    return true;
  };
}
