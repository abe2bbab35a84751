import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { Application, LostProcess } from '../../platform/index.ts';
import {
  type GpuFallbackState,
  parseGpuFallbackState,
  planGpuFallbackResponse,
  planStableLaunch,
} from './gpu-ladder.ts';

/** A launch is stable if nothing fails for this long after the agent's page became visible. */
const GPU_STABLE_LAUNCH_DELAY_MS = 60_000;
/** Exit code of a graphics process that lost its device. The next process finds it again. */
const GPU_DEVICE_LOST_EXIT_CODE = 34;
const SURVIVABLE_REASONS = ['clean-exit', 'killed'];

/** Disables hardware graphics step by step if they crash, and tries them again later. */
export interface GpuFallback {
  /** Call before the browser starts. */
  configureGpuFallback(): void;
  installGpuFallbackWatch(): void;
  /** Call when the agent's page is visible. */
  markHarnessRendered(): void;
  /**
   * Handles a failure of the graphics. Returns true if the app restarts. A launch is unusable if
   * the user no longer sees the page.
   */
  respondToGpuFallbackSignal(details: string, unusableLaunch?: boolean): boolean;
}

export function createGpuFallback({
  application,
  quitting,
  relaunch,
  log,
}: {
  readonly application: Pick<Application, 'path' | 'setGraphicsLevel' | 'onProcessLost'>;
  readonly quitting: () => boolean;
  /** Restarts the app. Called at most once. */
  readonly relaunch: () => void;
  readonly log: Log;
}): GpuFallback {
  const path = () => join(application.path('userData'), 'gpu-fallback.json');
  let state = parseGpuFallbackState('');
  let harnessRendered = false;
  let relaunching = false;
  let stableLaunchTimer: NodeJS.Timeout | undefined;

  /** Applies and saves a new state. Returns false if it could not be saved. */
  function adopt(next: GpuFallbackState): boolean {
    if (JSON.stringify(next) === JSON.stringify(state)) return true;
    state = next;
    application.setGraphicsLevel(next.level);
    try {
      writeJsonAtomic(path(), next);
      return true;
    } catch (error) {
      log(`[desktop] GPU fallback state not saved: ${errorClassOf(error)}`);
      return false;
    }
  }

  function respondToGpuFallbackSignal(details: string, unusableLaunch = false): boolean {
    if (relaunching || quitting()) return false;
    clearTimeout(stableLaunchTimer);
    log(`[desktop] ${details} fallback=${state.level} failures=${state.failures}`);
    const { level } = state;
    const plan = planGpuFallbackResponse(state, harnessRendered && !unusableLaunch);
    const saved = adopt(plan.state);
    if (state.level !== level) log(`[desktop] GPU fallback raised to ${state.level}`);
    // Without a saved state, the app would restart forever.
    if (!plan.relaunch || !saved) return false;
    relaunching = true;
    relaunch();
    return true;
  }

  function onProcessLost({ type, reason, exitCode }: LostProcess): void {
    if (type !== 'graphics' || relaunching || quitting()) return;
    const details = `reason=${reason} exitCode=${exitCode}`;
    if (SURVIVABLE_REASONS.includes(reason)) return;
    if (reason === 'crashed' && exitCode === GPU_DEVICE_LOST_EXIT_CODE) {
      log(`[desktop] GPU process device-loss self-recovery: ${details}`);
    } else respondToGpuFallbackSignal(`GPU process gone: ${details}`);
  }

  function countStableLaunch(): void {
    const { level, stableLaunches } = state;
    adopt(planStableLaunch(state));
    if (state.level === level) return;
    const launches = `${stableLaunches + 1} stable launches`;
    log(`[desktop] GPU fallback lowered to ${state.level} after ${launches}`);
  }

  return Object.freeze<GpuFallback>({
    configureGpuFallback() {
      try {
        state = parseGpuFallbackState(readFileSync(path(), 'utf8'));
      } catch {
        // There is no saved state, or it cannot be read.
      }
      application.setGraphicsLevel(state.level);
    },
    installGpuFallbackWatch: () => void application.onProcessLost(onProcessLost),
    markHarnessRendered() {
      if (harnessRendered) return;
      harnessRendered = true;
      // The default level never forgets its failures, so there is nothing to count.
      if (state.level === 'default' && state.stableLaunches === 0) return;
      stableLaunchTimer = setTimeout(countStableLaunch, GPU_STABLE_LAUNCH_DELAY_MS).unref();
    },
    respondToGpuFallbackSignal,
  });
}
