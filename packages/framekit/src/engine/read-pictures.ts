/** Longer than the headers between two frames. */
const HEAD_BYTES = 200;

/**
 * Parses ffmpeg's "mpjpeg" stream, in which each raw or compressed frame follows headers that give its length.
 * `begin` returns the buffer for a frame, or nothing to skip it; `end` is called when the frame is complete.
 */
export function readPictures(
  begin: (length: number) => Uint8Array | undefined,
  end: (picture: Uint8Array) => void,
): (chunk: Buffer) => void {
  let head = "";
  let target: Uint8Array | undefined;
  let missing = 0;

  return (chunk) => {
    for (let at = 0; at < chunk.length; ) {
      if (missing === 0) {
        const known = head.length;
        head += chunk.toString("latin1", at, at + HEAD_BYTES);
        const match = /Content-length: (\d+)\r\n\r\n/.exec(head);
        if (!match) return;
        at += match.index + match[0].length - known;
        head = "";
        missing = Number(match[1]);
        target = begin(missing)?.subarray(0, missing);
      }
      const piece = chunk.subarray(at, at + missing);
      target?.set(piece, target.length - missing);
      at += piece.length;
      missing -= piece.length;
      if (missing === 0 && target) end(target);
    }
  };
}
