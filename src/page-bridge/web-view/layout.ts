/** Number of frames without a change after which the layout counts as stable. */
const CALM = 20;
/** Events after which the layout may change, for example through a transition. */
const STIRRING =
  'scroll resize load toggle pointerover focusin transitionrun transitionstart transitionend animationstart animationend';

/**
 * Calls `look` in each frame while the layout changes, and not at all while it is stable. `look`
 * returns true if it found a change.
 */
export function watchLayout(look: () => boolean): void {
  let calm = CALM;
  const frame = () => {
    calm = look() ? 0 : calm + 1;
    if (calm < CALM) requestAnimationFrame(frame);
  };
  const stir = () => {
    if (calm >= CALM) requestAnimationFrame(frame);
    calm = 0;
  };
  for (const event of STIRRING.split(' ')) {
    addEventListener(event, stir, { capture: true, passive: true });
  }
  new MutationObserver(stir).observe(document, {
    subtree: true,
    childList: true,
    attributes: true,
    characterData: true,
  });
  stir();
}
