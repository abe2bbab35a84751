import { runInNewContext } from 'node:vm';
import type { Nodes } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';

/** A short text can take half a minute, when it is written for that. */
const LONGEST_MS = 1000;

/** Nothing for a text that takes too long, during which the app stands still. */
export function previewWithTimeout(markdown: string): string | undefined {
  try {
    const work = () => skillMarkdownPreview(markdown);
    return runInNewContext('work()', { work }, { timeout: LONGEST_MS });
  } catch {
    return undefined;
  }
}

/** Markdown to be shown: without its frontmatter, and with the words for its images in their place. */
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

/** In the order in which they stand in the text. */
function* imagesIn(node: Nodes): Generator<Image> {
  if (node.type === 'image' || node.type === 'imageReference') {
    const { start, end } = node.position ?? {};
    if (start?.offset === undefined || end?.offset === undefined) return;
    yield { start: start.offset, end: end.offset, alt: node.alt ?? '' };
  } else if ('children' in node) {
    for (const child of node.children) yield* imagesIn(child);
  }
}
