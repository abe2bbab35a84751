const LONGEST_CLIP = 500;

/** What the agent gets to read of a text from a page that may be of any length. */
export function clip(text: string): string {
  return text.length > LONGEST_CLIP ? `${text.slice(0, LONGEST_CLIP)}…` : text;
}
