import { parse } from 'yaml';
import { isRecord, isText } from '../../common/records.ts';
import { isSemver } from '../../common/version.ts';
import type { SystemName, UpdateRelease } from '../platform.ts';

/**
 * Name of the feed file for each system, and the ending of the files that can be installed there.
 */
export const FEEDS: Readonly<
  Partial<Record<SystemName, { readonly file: string; readonly ending: string }>>
> = {
  darwin: { file: 'latest-mac.yml', ending: '.zip' },
  win32: { file: 'latest.yml', ending: '.exe' },
};

/** Ten times the usual length, in characters. A long text of brackets takes minutes to parse. */
const MAX_FEED_LENGTH = 16 * 1024;
/** Matches allowed file names. The download gets the same name on the disk. */
const FILE_NAME = /^\w[\w .+()-]{0,150}$/;
const PROCESSOR = /(?<![a-z\d])(?:arm64|x64)(?![a-z\d])/;
const SHA512 = /^[\w+/]{86}==$/;

/**
 * Processors whose builds each processor can run, with the best one first. Builds without a
 * processor in their name are universal or for x64.
 */
const COMPATIBLE_BUILDS: Readonly<Record<string, readonly (string | undefined)[]>> = {
  arm64: ['arm64', undefined, 'x64'],
  x64: ['x64', undefined],
};

/** Returns the release for this computer, or undefined if the feed is invalid or contains none. */
export function parseFeed(
  text: string,
  feedUrl: string,
  { ending, processor }: { readonly ending: string; readonly processor: string },
): UpdateRelease | undefined {
  const feed = text.length <= MAX_FEED_LENGTH ? readYaml(text) : undefined;
  if (!isRecord(feed) || !isSemver(feed.version) || !Array.isArray(feed.files)) return undefined;
  const { version } = feed;
  const files = feed.files.flatMap((entry) => parseFile(entry, feedUrl) ?? []);
  const builds = files.flatMap((file) => {
    const name = fileNameOf(file.address).toLowerCase();
    return name.endsWith(ending) ? [{ file, processor: PROCESSOR.exec(name)?.[0] }] : [];
  });
  for (const compatible of COMPATIBLE_BUILDS[processor] ?? [processor, undefined]) {
    const build = builds.find((entry) => entry.processor === compatible);
    if (build) return { version, file: build.file };
  }
  return undefined;
}

function parseFile(entry: unknown, feedUrl: string): UpdateRelease['file'] | undefined {
  if (!isRecord(entry) || !isText(entry.url) || !isText(entry.sha512)) return undefined;
  const { url, sha512, size } = entry;
  const address = URL.parse(url, feedUrl)?.href;
  if (!address || !FILE_NAME.test(fileNameOf(address)) || !SHA512.test(sha512)) return undefined;
  if (typeof size !== 'number' || !Number.isSafeInteger(size) || size <= 0) return undefined;
  return { address, size, sha512 };
}

export function fileNameOf(address: string): string {
  const name = new URL(address).pathname.split('/').at(-1) ?? '';
  try {
    return decodeURIComponent(name);
  } catch {
    return '';
  }
}

function readYaml(text: string): unknown {
  try {
    return parse(text);
  } catch {
    return undefined;
  }
}
