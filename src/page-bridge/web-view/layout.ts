/** Frames without a change after which the page counts as still. */
const CALM = 20;
/** After each of these something may move, for as long as the transition that it begins. */
const STIRRING =
  'scroll resize load toggle pointerover focusin transitionrun transitionstart transitionend animationstart animationend';

/**
 * Looks at each frame for as long as the page moves, and not at all while it is still. The look
 * answers whether it found anything changed.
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
