import { isOneOf, parseJsonObject } from '../../common/records.ts';
import { GRAPHICS_LEVELS, type GraphicsLevel } from '../../platform/index.ts';

/** How far the app has given up the computer's graphics, and what speaks for another step. */
export interface GpuFallbackState {
  readonly level: GraphicsLevel;
  /** Losses of the graphics process at this level. */
  readonly failures: number;
  /** Launches at this level that went well. */
  readonly stableLaunches: number;
}

const DEFAULT_STATE: GpuFallbackState = { level: 'default', failures: 0, stableLaunches: 0 };
/** So many failures after the agent's page had been seen lead to the next level. */
const GPU_FALLBACK_FAILURE_THRESHOLD = 3;
/** After so many good launches the level before is tried again. */
const GPU_FALLBACK_PROBE_LAUNCHES = 20;

export function parseGpuFallbackState(text: string): GpuFallbackState {
  const { level, failures, stableLaunches } = parseJsonObject(text) ?? {};
  if (!isOneOf(GRAPHICS_LEVELS, level)) return DEFAULT_STATE;
  return { level, failures: countOf(failures), stableLaunches: countOf(stableLaunches) };
}

/** What follows a failure, and whether the app has to start again for it: a person sees nothing yet. */
export function planGpuFallbackResponse(
  { level, failures }: GpuFallbackState,
  harnessRendered: boolean,
): { readonly state: GpuFallbackState; readonly relaunch: boolean } {
  const next = GRAPHICS_LEVELS[GRAPHICS_LEVELS.indexOf(level) + 1];
  const counted = failures + 1;
  if (!next || (harnessRendered && counted < GPU_FALLBACK_FAILURE_THRESHOLD)) {
    return { state: { level, failures: counted, stableLaunches: 0 }, relaunch: false };
  }
  return { state: { ...DEFAULT_STATE, level: next }, relaunch: !harnessRendered };
}

export function planStableLaunch({ level, stableLaunches }: GpuFallbackState): GpuFallbackState {
  const before = GRAPHICS_LEVELS[GRAPHICS_LEVELS.indexOf(level) - 1];
  if (!before) return DEFAULT_STATE;
  const counted = stableLaunches + 1;
  if (counted < GPU_FALLBACK_PROBE_LAUNCHES) {
    return { level, failures: 0, stableLaunches: counted };
  }
  return { ...DEFAULT_STATE, level: before };
}

function countOf(value: unknown): number {
  return Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : 0;
}
