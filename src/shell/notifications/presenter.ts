import { describeError } from '../../common/errors.ts';
import type { NotificationPresenter } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';

/**
 * Returns the function with which all parts of the app show notifications. A click does nothing
 * after a sign-out, because another user may sign in next.
 */
export function createNotificationPresenter({
  platform: { notifications },
  wall,
}: {
  readonly platform: Pick<CoreServices['platform'], 'notifications'>;
  readonly wall: Pick<CoreServices['wall'], 'admitted'>;
}): NotificationPresenter {
  return (text, onClick, onSettled = () => {}) => {
    if (!notifications.supported) return false;
    notifications.show(text).then(
      ({ ended }) => {
        onSettled({ shown: true });
        void ended.then((action) => action === 'clicked' && wall.admitted && onClick());
      },
      (error) => onSettled({ shown: false, error: describeError(error) || 'unknown error' }),
    );
    return true;
  };
}
