import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';

const MAX_LINE_LENGTH = 500;
const UNITS = ['B', 'KB', 'MB', 'GB'] as const;

/** Creates the log for everything about updates. */
export function createUpdateLog(sink: Log): Log {
  return (message) => sink(`[updater] ${sanitizeUpdateText(message)}`);
}

/** Returns one line of limited length, in which addresses only show their host and file name. */
export function sanitizeUpdateText(text: string): string {
  const line = text
    .replace(/\b[a-z][a-z\d+.-]{0,30}:\/\/[^\s"'<>()]*/gi, (address) => {
      const end = /(?<![.,;:!?])[.,;:!?]+$/.exec(address)?.[0] ?? '';
      return shortUrl(address.slice(0, address.length - end.length)) + end;
    })
    .replace(/[\r\n]+/g, ' ');
  return line.length > MAX_LINE_LENGTH ? `${line.slice(0, MAX_LINE_LENGTH)}…` : line;
}

/** Returns the host and the file name of an address. The rest may contain secrets. */
export function shortUrl(raw: string): string {
  const address = URL.parse(raw);
  if (!address?.host) return '[url]';
  const file = address.pathname.split('/').findLast(Boolean);
  return file === undefined ? address.host : `${address.host}/${decoded(file)}`;
}

function decoded(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}

export function errorSummary(error: unknown): string {
  return sanitizeUpdateText(describeError(error));
}

export function formatUpdateBytes(bytes: number): string {
  let value = Math.max(bytes, 0);
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${unit === 0 || value >= 10 ? Math.round(value) : value.toFixed(1)} ${UNITS[unit]}`;
}

export function logBytes(bytes: number): string {
  return `${formatUpdateBytes(bytes)} (${Math.round(bytes)} B)`;
}

export function logSeconds(milliseconds: number): string {
  return `${(Math.max(milliseconds, 0) / 1000).toFixed(1)}s`;
}
