export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

const PNG = 0x89504e47;
const JPEG = 0xffd8;

/** Reads the size from the header of a PNG or JPEG picture. Returns undefined for anything else. */
export function imageSize(bytes: Uint8Array): ImageSize | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (view.byteLength >= 24 && view.getUint32(0) === PNG) {
    return { width: view.getUint32(16), height: view.getUint32(20) };
  }
  if (view.byteLength < 2 || view.getUint16(0) !== JPEG) return undefined;
  // Skips segments, each with a marker and its length, until the frame header with the size.
  for (let offset = 2; offset + 9 < view.byteLength; offset += 2 + view.getUint16(offset + 2)) {
    const marker = view.getUint16(offset);
    if (marker >= 0xffc0 && marker <= 0xffc3) {
      return { width: view.getUint16(offset + 7), height: view.getUint16(offset + 5) };
    }
    if (marker < 0xff00) return undefined;
  }
  return undefined;
}
