/**
 * Returns the only file field beside a button that submits its form. Many buttons submit it only
 * because they have no `type`, and open a file dialog or a menu. For these, returns null until a click
 * has submitted the form.
 */
export function findFileInputBeside(this: Element, hasSubmitted: boolean): Element | null {
  const button: (Element & Partial<HTMLButtonElement>) | null = this.closest('button, input');
  const submits = button?.form && /^(submit|image)$/.test(String(button.type));
  if (!submits || !(hasSubmitted || button.hasAttribute('type'))) return null;
  const [beside, ...others] = button.parentElement?.querySelectorAll('input[type=file i]') ?? [];
  return others.length === 0 ? (beside ?? null) : null;
}
