import { isOneOf, parseJsonObject } from '../../common/records.ts';
import { GRAPHICS_LEVELS, type GraphicsLevel } from '../../platform/index.ts';

/** Current graphics level, and the counts that lead to another one. */
export interface GpuFallbackState {
  readonly level: GraphicsLevel;
  /** Crashes of the graphics process at this level. */
  readonly failures: number;
  /** Stable launches at this level. */
  readonly stableLaunches: number;
}

const DEFAULT_STATE: GpuFallbackState = { level: 'default', failures: 0, stableLaunches: 0 };
/** Number of failures after the agent's page was visible that lead to the next level. */
const GPU_FALLBACK_FAILURE_THRESHOLD = 3;
/** Number of stable launches after which the previous level is tried again. */
const GPU_FALLBACK_PROBE_LAUNCHES = 20;

export function parseGpuFallbackState(text: string): GpuFallbackState {
  const { level, failures, stableLaunches } = parseJsonObject(text) ?? {};
  if (!isOneOf(GRAPHICS_LEVELS, level)) return DEFAULT_STATE;
  return { level, failures: countOf(failures), stableLaunches: countOf(stableLaunches) };
}

/**
 * Returns the state after a failure, and whether the app must restart because the user sees nothing
 * yet.
 */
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
