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

/** A launch is stable when nothing went wrong for so long after the agent's page was first seen. */
const GPU_STABLE_LAUNCH_DELAY_MS = 60_000;
/** The graphics process has lost its device, and the next one finds it again. */
const GPU_DEVICE_LOST_EXIT_CODE = 34;
const SURVIVABLE_REASONS = ['clean-exit', 'killed'];

/** Gives up the computer's graphics step by step when they break the window, and takes them back later. */
export interface GpuFallback {
  /** Comes before the browser's start. */
  configureGpuFallback(): void;
  installGpuFallbackWatch(): void;
  /** The agent's page has been seen. */
  markHarnessRendered(): void;
  /**
   * True when the app starts again for it. A launch is unusable when the person sees nothing of the
   * page that had been there.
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
  /** Asked for at most once. */
  readonly relaunch: () => void;
  readonly log: Log;
}): GpuFallback {
  const path = () => join(application.path('userData'), 'gpu-fallback.json');
  let state = parseGpuFallbackState('');
  let harnessRendered = false;
  let relaunching = false;
  let stableLaunchTimer: NodeJS.Timeout | undefined;

  /** Answers whether the next start will know of it. */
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
    // An app that starts again as it was would do so for ever.
    if (!plan.relaunch || !saved) return false;
    relaunching = true;
    relaunch();
    return true;
  }

  function hear({ type, reason, exitCode }: LostProcess): void {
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
        // Nothing has gone wrong yet, or nobody can tell.
      }
      application.setGraphicsLevel(state.level);
    },
    installGpuFallbackWatch: () => void application.onProcessLost(hear),
    markHarnessRendered() {
      if (harnessRendered) return;
      harnessRendered = true;
      // At this level failures are never forgotten, however far apart they come.
      if (state.level === 'default' && state.stableLaunches === 0) return;
      stableLaunchTimer = setTimeout(countStableLaunch, GPU_STABLE_LAUNCH_DELAY_MS).unref();
    },
    respondToGpuFallbackSignal,
  });
}
