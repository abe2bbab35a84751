/** Between two keys of somebody who types. */
const TYPING_PAUSE = 600;

/** Tells of each key that somebody types in the page, and when they pause. */
export function followTyping(tell: (typing: boolean) => void): void {
  let composing = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    tell(true);
    clearTimeout(timer);
    // Who writes with an input method may look at its choices for as long as they like.
    timer = setTimeout(() => (composing ? follow() : tell(false)), TYPING_PAUSE);
  };
  const compose = ({ type }: Event) => {
    composing = type === 'compositionstart';
    follow();
  };
  addEventListener('keydown', follow, { capture: true });
  addEventListener('compositionstart', compose, { capture: true });
  addEventListener('compositionend', compose, { capture: true });
}
