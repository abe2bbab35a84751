import { createHash } from 'node:crypto';
import { basename, dirname } from 'node:path';

export interface BuiltFile {
  readonly path: string;
  readonly contents: Uint8Array;
}

/**
 * Completes the version in the manifest of the Chrome extension with a hash of its files. After an
 * update, the app replaces an extension whose version differs from the one that it ships.
 */
export function withExtensionVersion(files: readonly BuiltFile[]): readonly BuiltFile[] {
  const ofExtension = files
    .filter(({ path }) => basename(dirname(path)) === 'chrome-extension')
    .sort((a, b) => (a.path < b.path ? -1 : 1));
  const hash = createHash('sha256');
  for (const { path, contents } of ofExtension) {
    hash.update(`${basename(path)} ${contents.length}\n`).update(contents);
  }
  const digest = hash.digest();
  return files.map((file) => {
    if (!ofExtension.includes(file) || basename(file.path) !== 'manifest.json') return file;
    const manifest = JSON.parse(Buffer.from(file.contents).toString());
    // Chrome accepts four numbers of 16 bits.
    const version = [manifest.version, digest.readUInt16BE(0), digest.readUInt16BE(2)].join('.');
    const contents = Buffer.from(`${JSON.stringify({ ...manifest, version }, undefined, 2)}\n`);
    return { path: file.path, contents };
  });
}
