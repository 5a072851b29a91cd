// From a frame to the models' input. Trained models expect exactly these bits, so every float32 rounding matters.

const CHANNEL_MEANS = [0.485, 0.456, 0.406].map(Math.fround);
const CHANNEL_DEVIATIONS = [0.229, 0.224, 0.225].map(Math.fround);

function normalizeChannel(value: number, channel: number): number {
  const centred = Math.fround(Math.fround(value / 255) - CHANNEL_MEANS[channel]!);
  return Math.fround(centred / CHANNEL_DEVIATIONS[channel]!);
}

/** For each target position: the byte offsets of its two source neighbours, and the weight of the second. */
function samplePositions(sourceLength: number, scale: number, bytesPerStep: number) {
  const length = Math.max(1, Math.round(Math.fround(sourceLength * scale)));
  const offset = (index: number) => Math.min(sourceLength - 1, Math.max(0, index)) * bytesPerStep;
  return Array.from({ length }, (_, target) => {
    const position = (target + 0.5) * (sourceLength / length) - 0.5;
    const index = Math.floor(position);
    return { first: offset(index), second: offset(index + 1), weight: position - index };
  });
}

/** Three normalized planes (R, G, B) of `size` x `size`. The picture is scaled bilinearly and sits top left on black. */
export function preprocessFrame(
  data: Uint8Array,
  width: number,
  height: number,
  bytesPerRow: number,
  size: number,
  bytesPerPixel: number,
  blueFirst: boolean,
): Float32Array {
  const scale = Math.fround(size / Math.max(width, height));
  const columns = samplePositions(width, scale, bytesPerPixel);
  const rows = samplePositions(height, scale, bytesPerRow);
  const input = new Float32Array(3 * size * size);
  for (let channel = 0; channel < 3; channel++) {
    const plane = input.subarray(channel * size * size, (channel + 1) * size * size);
    const bytes = data.subarray(blueFirst ? 2 - channel : channel);
    plane.fill(normalizeChannel(0, channel));
    rows.forEach((row, y) => {
      columns.forEach(({ first, second, weight }, x) => {
        const top = bytes[row.first + first]! * (1 - weight) + bytes[row.first + second]! * weight;
        const bottom = bytes[row.second + first]! * (1 - weight) + bytes[row.second + second]! * weight;
        plane[y * size + x] = normalizeChannel(
          Math.round(top * (1 - row.weight) + bottom * row.weight),
          channel,
        );
      });
    });
  }
  return input;
}
