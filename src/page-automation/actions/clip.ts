const MAX_CLIP_LENGTH = 500;

/** Shortens a text from a page, which can be very long, for the agent. */
export function clip(text: string): string {
  return text.length > MAX_CLIP_LENGTH ? `${text.slice(0, MAX_CLIP_LENGTH)}…` : text;
}
