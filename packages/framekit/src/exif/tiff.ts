/** A value as it stands in the file, in the file's byte order. */
export interface TiffField {
  type: number;
  count: number;
  value: Uint8Array;
}

export interface TiffDirectory {
  fields: Map<number, TiffField>;
  /** Directories that a field of this one points to, by that field's tag. */
  children: Map<number, TiffDirectory>;
}

/** The block inside an EXIF segment. What this program does not know is kept as it is. */
export interface TiffBlock {
  littleEndian: boolean;
  image: TiffDirectory;
  thumbnail?: TiffDirectory & { jpeg: Uint8Array };
}

export const EXIF_DIRECTORY = 0x8769;
const GPS_DIRECTORY = 0x8825;
const INTEROPERABILITY_DIRECTORY = 0xa005;
const THUMBNAIL_OFFSET = 0x0201;
const THUMBNAIL_LENGTH = 0x0202;

export const ASCII = 2;
const LONG = 4;
export const UNDEFINED = 7;
const BYTES_OF_TYPE = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4];

export const emptyDirectory = (): TiffDirectory => ({ fields: new Map(), children: new Map() });

/** Reads whatever is sound; a field that points outside the block is left out. */
export function parseTiff(block: Uint8Array): TiffBlock | undefined {
  const view = new DataView(block.buffer, block.byteOffset, block.byteLength);
  if (block.length < 8) return undefined;
  const order = view.getUint16(0);
  const littleEndian = order === 0x4949;
  if ((!littleEndian && order !== 0x4d4d) || view.getUint16(2, littleEndian) !== 42) return undefined;

  const imageAt = view.getUint32(4, littleEndian);
  const image = directory(imageAt, [EXIF_DIRECTORY, GPS_DIRECTORY]);
  const nextAt = imageAt + 2 + countAt(imageAt) * 12;
  const thumbnail = directory(nextAt + 4 <= block.length ? view.getUint32(nextAt, littleEndian) : 0, []);
  const jpegAt = number(thumbnail, THUMBNAIL_OFFSET);
  const jpeg = block.subarray(jpegAt, jpegAt + number(thumbnail, THUMBNAIL_LENGTH));
  return { littleEndian, image, ...(jpegAt && jpeg.length && { thumbnail: { ...thumbnail, jpeg } }) };

  function countAt(offset: number): number {
    return offset >= 8 && offset + 2 <= block.length ? view.getUint16(offset, littleEndian) : 0;
  }

  function directory(offset: number, childTags: number[]): TiffDirectory {
    const found = emptyDirectory();
    for (let i = 0, at = offset + 2; i < countAt(offset) && at + 12 <= block.length; i++, at += 12) {
      const tag = view.getUint16(at, littleEndian);
      const type = view.getUint16(at + 2, littleEndian);
      const count = view.getUint32(at + 4, littleEndian);
      const length = (BYTES_OF_TYPE[type] ?? 0) * count;
      const valueAt = length > 4 ? view.getUint32(at + 8, littleEndian) : at + 8;
      if (length === 0 || valueAt + length > block.length) continue;
      if (childTags.includes(tag))
        found.children.set(
          tag,
          directory(
            view.getUint32(valueAt, littleEndian),
            tag === EXIF_DIRECTORY ? [INTEROPERABILITY_DIRECTORY] : [],
          ),
        );
      else found.fields.set(tag, { type, count, value: block.subarray(valueAt, valueAt + length) });
    }
    return found;
  }

  function number({ fields }: TiffDirectory, tag: number): number {
    const field = fields.get(tag);
    if (field?.type !== LONG) return 0;
    return new DataView(field.value.buffer, field.value.byteOffset).getUint32(0, littleEndian);
  }
}

export function writeTiff({ littleEndian, image, thumbnail }: TiffBlock): Uint8Array {
  const block = new Uint8Array(
    8 + room(image) + (thumbnail ? room(thumbnail) + thumbnail.jpeg.length + 1 : 0),
  );
  const view = new DataView(block.buffer);
  let end = 8;

  const reserve = (length: number): number => {
    const at = end;
    // Every value starts on an even offset.
    end += length + (length & 1);
    return at;
  };
  const append = (value: Uint8Array): number => {
    const at = reserve(value.length);
    block.set(value, at);
    return at;
  };
  const pointer = (offset: number): TiffField => {
    const value = new Uint8Array(4);
    new DataView(value.buffer).setUint32(0, offset, littleEndian);
    return { type: LONG, count: 1, value };
  };
  const write = ({ fields, children }: TiffDirectory, next: number): number => {
    const pointers = [...children].map(([tag, child]) => [tag, pointer(write(child, 0))] as const);
    const entries = [...fields, ...pointers].sort(([a], [b]) => a - b);
    const start = reserve(entries.length * 12 + 6);
    view.setUint16(start, entries.length, littleEndian);
    let at = start + 2;
    for (const [tag, { type, count, value }] of entries) {
      view.setUint16(at, tag, littleEndian);
      view.setUint16(at + 2, type, littleEndian);
      view.setUint32(at + 4, count, littleEndian);
      if (value.length > 4) view.setUint32(at + 8, append(value), littleEndian);
      else block.set(value, at + 8);
      at += 12;
    }
    view.setUint32(at, next, littleEndian);
    return start;
  };

  let next = 0;
  if (thumbnail) {
    const fields = new Map(thumbnail.fields).set(THUMBNAIL_OFFSET, pointer(append(thumbnail.jpeg)));
    next = write({ ...thumbnail, fields }, 0);
  }
  const first = write(image, next);
  view.setUint16(0, littleEndian ? 0x4949 : 0x4d4d);
  view.setUint16(2, 42, littleEndian);
  view.setUint32(4, first, littleEndian);
  return block.subarray(0, end);
}

/** The most bytes that a directory and all it holds can take. */
function room({ fields, children }: TiffDirectory): number {
  let bytes = 6 + (fields.size + children.size) * 12;
  for (const { value } of fields.values()) bytes += value.length + 1;
  for (const child of children.values()) bytes += room(child);
  return bytes;
}
