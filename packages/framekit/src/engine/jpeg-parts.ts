/** Takes ffmpeg's "mpjpeg" stream apart: each picture follows a few lines that name its length. */
export function jpegParts(keep: (jpeg: Buffer) => void): (chunk: Buffer) => void {
  let pending: Buffer[] = [];
  let length = 0;
  /** The end of the picture that is arriving, so that its pieces are joined only once. */
  let end = 0;

  return (chunk) => {
    pending.push(chunk);
    length += chunk.length;
    while (length > 0 && length >= end) {
      const bytes = Buffer.concat(pending);
      const head = /Content-length: (\d+)\r\n\r\n/.exec(bytes.toString("latin1", 0, 200));
      pending = [bytes];
      if (!head) return;
      const start = head.index + head[0].length;
      end = start + Number(head[1]);
      if (length < end) return;
      keep(bytes.subarray(start, end));
      pending = [bytes.subarray(end)];
      length -= end;
      end = 0;
    }
  };
}
