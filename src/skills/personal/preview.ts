import { runInNewContext } from 'node:vm';
import type { Nodes } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';

/** A short text can be written so that parsing takes half a minute. */
const TIMEOUT_MS = 1000;

/** Returns undefined if the preview takes too long, because the app is blocked meanwhile. */
export function previewWithTimeout(markdown: string): string | undefined {
  try {
    const work = () => skillMarkdownPreview(markdown);
    return runInNewContext('work()', { work }, { timeout: TIMEOUT_MS });
  } catch {
    return undefined;
  }
}

/**
 * Returns Markdown for display, without frontmatter and with alternative texts instead of images.
 */
export function skillMarkdownPreview(markdown: string): string {
  const body = markdown.replace(/^---\r?\n(?:(?!---\r?(?:\n|$))[^\n]*\n)+---\r?(?:\n|$)/, '');
  let preview = '';
  let shown = 0;
  for (const { start, end, alt } of imagesIn(fromMarkdown(body))) {
    preview += body.slice(shown, start) + alt.replaceAll(/[\\`*_{}[\]()#+.!<>]/g, '\\$&');
    shown = end;
  }
  return preview + body.slice(shown);
}

interface Image {
  readonly start: number;
  readonly end: number;
  readonly alt: string;
}

/** Yields the images in the order of the text. */
function* imagesIn(node: Nodes): Generator<Image> {
  if (node.type === 'image' || node.type === 'imageReference') {
    const { start, end } = node.position ?? {};
    if (start?.offset === undefined || end?.offset === undefined) return;
    yield { start: start.offset, end: end.offset, alt: node.alt ?? '' };
  } else if ('children' in node) {
    for (const child of node.children) yield* imagesIn(child);
  }
}
