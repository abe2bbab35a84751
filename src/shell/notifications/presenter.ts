import { describeError } from '../../common/errors.ts';
import type { Notifications, NotificationText } from '../../platform/index.ts';

/** The one way in which any part of the app shows a notification. False: this system has none. */
export type NotificationPresenter = (
  text: NotificationText,
  onClick: () => void,
  onSettled?: (outcome: NotificationOutcome) => void,
) => boolean;

export type NotificationOutcome =
  { readonly shown: true } | { readonly shown: false; readonly error: string };

export function createNotificationPresenter(notifications: Notifications): NotificationPresenter {
  return (text, onClick, onSettled = () => {}) => {
    if (!notifications.supported) return false;
    notifications.show(text).then(
      ({ ended }) => {
        onSettled({ shown: true });
        void ended.then((how) => how === 'clicked' && onClick());
      },
      (error) => onSettled({ shown: false, error: describeError(error) || 'unknown error' }),
    );
    return true;
  };
}
