/** Time after the last key until the user counts as pausing. */
const TYPING_PAUSE_MS = 600;
/** Time after the last key until the user counts as gone, though an input method shows suggestions. */
const COMPOSITION_LIMIT_MS = 60_000;

/** Reports each key that the user types in the page, and each pause. */
export function reportTyping(report: (typing: boolean) => void): void {
  let isComposing = false;
  let typedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const update = () => {
    report(true);
    clearTimeout(timer);
    timer = setTimeout(() => {
      // While an input method shows its suggestions, the user is still typing.
      if (isComposing && performance.now() - typedAt < COMPOSITION_LIMIT_MS) update();
      else report(false);
    }, TYPING_PAUSE_MS);
  };
  const onTyping = ({ isTrusted, type }: Event) => {
    // Chromium reports the end of a composition like an event that the page has created.
    if (!isTrusted && type !== 'compositionend') return;
    if (type !== 'keydown') isComposing = type === 'compositionstart';
    typedAt = performance.now();
    update();
  };
  for (const name of ['keydown', 'compositionstart', 'compositionend'])
    addEventListener(name, onTyping, { capture: true });
}
