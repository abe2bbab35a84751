export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

const PNG = 0x89504e47;
const JPEG = 0xffd8;

/** As the picture's own header has it; nothing for what is neither a PNG nor a JPEG. */
export function imageSize(bytes: Uint8Array): ImageSize | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (view.byteLength >= 24 && view.getUint32(0) === PNG) {
    return { width: view.getUint32(16), height: view.getUint32(20) };
  }
  if (view.byteLength < 2 || view.getUint16(0) !== JPEG) return undefined;
  // Segments, each with its mark and its length, up to the frame that the picture is in.
  for (let at = 2; at + 9 < view.byteLength; at += 2 + view.getUint16(at + 2)) {
    const mark = view.getUint16(at);
    if (mark >= 0xffc0 && mark <= 0xffc3) {
      return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
    }
    if (mark < 0xff00) return undefined;
  }
  return undefined;
}
