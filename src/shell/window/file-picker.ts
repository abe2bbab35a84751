import type { PickFiles } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';

export function createFilePicker({ platform, window, locale }: AppServices): PickFiles {
  return async ({ title, ...options }) => {
    const owner = window.current;
    return owner ? platform.dialogs.pick({ ...options, title: title[locale()] }, owner) : [];
  };
}
