/** Number of frames without a change after which the layout counts as stable. */
const STABLE_FRAMES = 20;
/** Events after which the layout may change, for example through a transition. */
const LAYOUT_EVENTS =
  'scroll resize load toggle pointerover focusin transitionrun transitionstart transitionend animationstart animationend';

/**
 * Calls `update` in each frame while the layout changes, and not at all while it is stable.
 * `update` returns true if it found a change.
 */
export function watchLayout(update: () => boolean): void {
  let stableFrames = STABLE_FRAMES;
  const frame = () => {
    stableFrames = update() ? 0 : stableFrames + 1;
    if (stableFrames < STABLE_FRAMES) requestAnimationFrame(frame);
  };
  const startWatching = () => {
    if (stableFrames >= STABLE_FRAMES) requestAnimationFrame(frame);
    stableFrames = 0;
  };
  for (const event of LAYOUT_EVENTS.split(' ')) {
    addEventListener(event, startWatching, { capture: true, passive: true });
  }
  new MutationObserver(startWatching).observe(document, {
    subtree: true,
    childList: true,
    attributes: true,
    characterData: true,
  });
  startWatching();
}
