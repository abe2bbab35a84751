import { isFiniteNumber, isOneOf } from '../../common/records.ts';
import { wait } from '../../common/wait.ts';
import {
  badRequest,
  captureInCssPixels,
  evaluate,
  pageFunction,
} from '../../page-automation/index.ts';
import type { ChromeWrite } from '../tabs/chrome-tab.ts';
import { createKeyboard } from './keyboard.ts';
import { createMouse } from './mouse.ts';
import { createCallConsent } from './write-gate.ts';
import {
  type ChromeWriterServices,
  type ComputerWrite,
  toWriteResult,
  viewportSize,
} from './writer-services.ts';

export const COMPUTER_ACTIONS = [
  'left_click',
  'right_click',
  'double_click',
  'triple_click',
  'type',
  'key',
  'scroll',
  'scroll_to',
  'hover',
  'screenshot',
  'wait',
] as const;

const REMEMBER_ELEMENT_BOXES = pageFunction(
  new URL('page/remember-element-boxes.ts', import.meta.url),
);
const MAX_WAIT_SECONDS = 10;
const SCREENSHOT_MAX_BYTES = 1_500_000;

/** Creates the tool with which the agent uses mouse and keyboard, and takes screenshots. */
export function createComputer(parts: ChromeWriterServices): ChromeWrite {
  const { host } = parts;

  const screenshot: ComputerWrite = async (write) => {
    const { tab, signal } = write;
    await host.assertReadable(tab, tab.url);
    const limits = { type: 'jpeg', maxBytes: SCREENSHOT_MAX_BYTES } as const;
    const picture = await host.withoutOverlay(tab, signal, () => captureInCssPixels(write, limits));
    await evaluate(write, REMEMBER_ELEMENT_BOXES, []);
    const viewport = await viewportSize(write);
    const { data, mediaType, ...page } = picture;
    return { tabId: tab.tabId, ...page, image: { data, mediaType }, viewport };
  };

  const pause: ComputerWrite = async ({ tab, signal }, { duration = 1 }) => {
    if (!isFiniteNumber(duration) || duration < 0 || duration > MAX_WAIT_SECONDS) {
      throw badRequest(`duration must be 0 to ${MAX_WAIT_SECONDS} seconds`);
    }
    await wait(duration * 1000, signal);
    signal.throwIfAborted();
    await host.settle(tab, signal);
    return toWriteResult(tab, `Waited ${duration} s`);
  };

  const actions: Readonly<Record<(typeof COMPUTER_ACTIONS)[number], ComputerWrite>> = {
    ...createMouse(parts),
    ...createKeyboard(parts),
    screenshot,
    wait: pause,
  };

  return async (tab, caller, values, signal) => {
    const { action } = values;
    if (!isOneOf(COMPUTER_ACTIONS, action)) {
      throw badRequest(`action must be one of ${COMPUTER_ACTIONS.join(', ')}`);
    }
    return actions[action](
      { host, tab, signal, caller, consent: createCallConsent(values) },
      values,
    );
  };
}
