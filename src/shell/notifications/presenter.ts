import { describeError } from '../../common/errors.ts';
import type { ShowNotification } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';

/**
 * The one way in which any part of the app shows a notification. A click on it counts while somebody is
 * signed in: whoever signs in next may be somebody else.
 */
export function createNotificationPresenter({
  platform: { notifications },
  wall,
}: {
  readonly platform: Pick<CoreServices['platform'], 'notifications'>;
  readonly wall: Pick<CoreServices['wall'], 'admitted'>;
}): ShowNotification {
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
