/** Chooses exactly the options that have one of these values or labels. */
export function selectMatchingOptions(this: HTMLElement, wanted: readonly string[]) {
  if (!this.matches('select') || !this.options) return { problem: 'not-select' };
  if (this.matches(':disabled')) return { problem: 'disabled' };
  const labelOf = ({ label, text, value }: HTMLOptionElement) => (label || text || value).trim();
  const labelsOf = (options: readonly HTMLOptionElement[]) => options.map(labelOf);

  const options = [...this.options];
  // What nobody can choose, such as a size that is sold out, would not be sent either.
  const open = options.filter((option) => !option.matches(':disabled'));
  const matching = open.filter(
    (option) => wanted.includes(option.value) || wanted.includes(labelOf(option)),
  );
  if (matching.length === 0) return { problem: 'no-match', labels: labelsOf(open.slice(0, 50)) };
  if (matching.length > 1 && !this.multiple) {
    return { problem: 'single', labels: labelsOf(matching) };
  }
  for (const option of options) option.selected = matching.includes(option);
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return { labels: labelsOf(options.filter(({ selected }) => selected)) };
}
