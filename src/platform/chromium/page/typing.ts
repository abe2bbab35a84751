/** Time after the last key until the user counts as pausing. */
const TYPING_PAUSE_MS = 600;

/** Reports each key that the user types in the page, and each pause. */
export function reportTyping(report: (typing: boolean) => void): void {
  let composing = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const update = () => {
    report(true);
    clearTimeout(timer);
    // While an input method shows its suggestions, the user is still typing.
    timer = setTimeout(() => (composing ? update() : report(false)), TYPING_PAUSE_MS);
  };
  const onComposition = ({ type }: Event) => {
    composing = type === 'compositionstart';
    update();
  };
  addEventListener('keydown', update, { capture: true });
  addEventListener('compositionstart', onComposition, { capture: true });
  addEventListener('compositionend', onComposition, { capture: true });
}
