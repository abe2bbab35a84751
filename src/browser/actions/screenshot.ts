import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import {
  AgentBrowserError,
  type CaptureMethod,
  capture,
  parseCaptureRequest,
} from '../../page-automation/index.ts';
import type { GuestAction } from './guest-host.ts';

/** Wide enough to read a page. A larger picture would only cost the agent more tokens. */
const CAPTURE_WIDTH = 1280;

/** Takes a screenshot in the built-in browser, also of a tab that the user does not see. */
export const screenshot: GuestAction = async (context, args) => {
  const { host, tab, signal } = context;
  const request = parseCaptureRequest(args);
  host.assertRendering(tab);
  const method: CaptureMethod = {
    maxWidth: CAPTURE_WIDTH,
    async captureArea(area, _at, options) {
      try {
        return await host.within(() => tab.guest.capture({ area, ...options }), signal);
      } catch (error) {
        if (signal.aborted || isFinalError(error)) throw error;
        throw new AgentBrowserError(
          'window-hidden',
          `the ${BRAND_SHORT_NAME} window is not on screen (minimized, hidden in the tray, or on another desktop), so the browser tab cannot be captured. Nothing was done. Tell the user: "请恢复 ${BRAND_SHORT_NAME} 窗口" (bring the ${BRAND_SHORT_NAME} window back on screen), then try again.`,
        );
      }
    },
  };
  return capture(context, request, method);
};

function isFinalError(error: unknown): boolean {
  return error instanceof AgentBrowserError && error.code !== 'timeout';
}
