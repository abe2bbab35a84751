export function fileInputState(this: HTMLInputElement) {
  return {
    multiple: this.multiple,
    disabled: this.matches(':disabled'),
    takesFolder: this.webkitdirectory,
  };
}
