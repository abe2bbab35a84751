/** Share of light that `--backdrop` in palette.css lets through. */
const LIGHT = 0.6;

/** Returns a color such as "#f8f8f6" as it looks behind the backdrop of a dialog. */
export function behindBackdrop(color: string): string {
  return color.replace(/[\da-f]{2}/gi, (part) =>
    Math.round(Number.parseInt(part, 16) * LIGHT)
      .toString(16)
      .padStart(2, '0'),
  );
}
