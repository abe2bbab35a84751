/** Selects the options with these values or labels, and deselects all others. */
export function selectMatchingOptions(this: HTMLElement, requested: readonly string[]) {
  if (!this.matches('select') || !this.options) return { problem: 'not-select' };
  if (this.matches(':disabled')) return { problem: 'disabled' };
  const labelOf = ({ label, text, value }: HTMLOptionElement) => (label || text || value).trim();
  const labelsOf = (options: readonly HTMLOptionElement[]) => options.map(labelOf);

  const options = [...this.options];
  // The form would not submit disabled options, such as a size that is sold out.
  const enabled = options.filter((option) => !option.matches(':disabled'));
  const matching = enabled.filter(
    (option) => requested.includes(option.value) || requested.includes(labelOf(option)),
  );
  if (matching.length === 0) return { problem: 'no-match', labels: labelsOf(enabled.slice(0, 50)) };
  if (matching.length > 1 && !this.multiple) {
    return { problem: 'single', labels: labelsOf(matching) };
  }
  for (const option of options) option.selected = matching.includes(option);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return { labels: labelsOf(options.filter(({ selected }) => selected)) };
}
