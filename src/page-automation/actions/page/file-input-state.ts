export function fileInputState(this: HTMLInputElement) {
  const [label] = this.labels ?? [];
  return {
    multiple: this.multiple,
    disabled: this.matches(':disabled'),
    takesFolder: this.webkitdirectory,
    name: this.ariaLabel || label?.textContent?.replace(/\s+/g, ' ').trim() || this.name,
  };
}
