import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import {
  AgentBrowserError,
  type CaptureMethod,
  capture,
  parseCaptureRequest,
} from '../../page-automation/index.ts';
import type { GuestAction } from './guest-host.ts';

/** Wide enough to read a page by; more only costs the agent. */
const CAPTURE_WIDTH = 1280;

/** Of the built-in browser, whose tabs can be seen while no person sees them. */
export const screenshot: GuestAction = async (context, values) => {
  const { host, tab, signal } = context;
  const request = parseCaptureRequest(values);
  host.assertRendering(tab);
  const camera: CaptureMethod = {
    maxWidth: CAPTURE_WIDTH,
    async captureArea(area, _at, options) {
      try {
        return await host.within(() => tab.guest.capture({ area, ...options }), signal);
      } catch (error) {
        if (signal.aborted || isOwnFailure(error)) throw error;
        throw new AgentBrowserError(
          'window-hidden',
          `the ${BRAND_SHORT_NAME} window is not on screen (minimized, hidden in the tray, or on another desktop), so the browser tab cannot be captured. Nothing was done. Tell the user: "请恢复 ${BRAND_SHORT_NAME} 窗口" (bring the ${BRAND_SHORT_NAME} window back on screen), then try again.`,
        );
      }
    },
  };
  return capture(context, request, camera);
};

function isOwnFailure(error: unknown): boolean {
  return error instanceof AgentBrowserError && error.code !== 'timeout';
}
