// Reads and edits the TIFF block of an EXIF segment: the image directory (IFD0) and the EXIF directory.
//
// Maker notes and other private fields contain offsets into the block, so existing data is never moved. An edit
// appends both directories and the new values, and points the header at them.

/** A value in the block's byte order. */
export interface TiffField {
  type: number;
  count: number;
  value: Uint8Array;
}

export type TiffFields = Map<number, TiffField>;

interface Range {
  start: number;
  end: number;
}

interface Entry {
  /** The twelve bytes in the directory. */
  bytes: Uint8Array;
  /** Missing if the value lies outside the block. */
  field?: TiffField;
  /** The location of a value that is too long for the entry itself. */
  data?: Range;
}

interface Directory extends Range {
  entries: Map<number, Entry>;
  /** Offset of the following directory. That of IFD0 describes the thumbnail. */
  next: number;
}

export const ASCII = 2;
const LONG = 4;
export const UNDEFINED = 7;
const BYTES_OF_TYPE = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4];

const EXIF_POINTER = 0x8769;
const HEADER_BYTES = 8;
const ENTRY_BYTES = 12;

/** Offsets in a TIFF block are even. */
const even = (length: number) => length + (length & 1);
const directoryBytes = (entries: number) => 2 + entries * ENTRY_BYTES + 4;
const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

export class TiffBlock {
  readonly littleEndian: boolean;
  readonly #bytes: Uint8Array;
  readonly #image: Directory;
  readonly #exif: Directory;

  static empty(): TiffBlock {
    return new TiffBlock(Uint8Array.of(0x49, 0x49, 42, 0, 0, 0, 0, 0));
  }

  /** Undefined without a TIFF header. Damaged directories are read as far as they go. */
  static parse(bytes: Uint8Array): TiffBlock | undefined {
    const isTiff =
      bytes.length >= HEADER_BYTES && [0x49492a00, 0x4d4d002a].includes(viewOf(bytes).getUint32(0));
    return isTiff ? new TiffBlock(bytes) : undefined;
  }

  private constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
    this.littleEndian = bytes[0] === 0x49;
    this.#image = this.#readDirectory(viewOf(bytes).getUint32(4, this.littleEndian));
    // Only this one pointer is followed, which bounds the work for a crafted file.
    const pointer = this.#image.entries.get(EXIF_POINTER);
    this.#exif = this.#readDirectory(pointer ? viewOf(pointer.bytes).getUint32(8, this.littleEndian) : 0);
  }

  imageField(tag: number): TiffField | undefined {
    return this.#image.entries.get(tag)?.field;
  }

  exifField(tag: number): TiffField | undefined {
    return this.#exif.entries.get(tag)?.field;
  }

  /** Returns a copy of the block in which the given fields are added or replaced. */
  withFields(imageFields: TiffFields, exifFields: TiffFields): Uint8Array {
    const { littleEndian } = this;
    const pointer = new Uint8Array(4);
    const edits = [
      {
        old: this.#image,
        fields: new Map(imageFields).set(EXIF_POINTER, { type: LONG, count: 1, value: pointer }),
      },
      { old: this.#exif, fields: exifFields },
    ].map((edit) => ({ ...edit, tags: [...new Set([...edit.old.entries.keys(), ...edit.fields.keys()])] }));

    const kept = this.#keptLength(edits);
    const start = even(kept);
    const exifAt = start + directoryBytes(edits[0]!.tags.length);
    viewOf(pointer).setUint32(0, exifAt, littleEndian);
    let valueAt = exifAt + directoryBytes(edits[1]!.tags.length);
    const longValues = [...imageFields.values(), ...exifFields.values()].filter(
      ({ value }) => value.length > 4,
    );
    const block = new Uint8Array(longValues.reduce((end, { value }) => end + even(value.length), valueAt));
    const view = viewOf(block);
    block.set(this.#bytes.subarray(0, kept));
    view.setUint32(4, start, littleEndian);

    let at = start;
    const writeEntry = (tag: number, { type, count, value }: TiffField) => {
      view.setUint16(at, tag, littleEndian);
      view.setUint16(at + 2, type, littleEndian);
      view.setUint32(at + 4, count, littleEndian);
      if (value.length <= 4) return block.set(value, at + 8);
      view.setUint32(at + 8, valueAt, littleEndian);
      block.set(value, valueAt);
      valueAt += even(value.length);
    };
    for (const { old, fields, tags } of edits) {
      view.setUint16(at, tags.length, littleEndian);
      at += 2;
      for (const tag of tags.sort((a, b) => a - b)) {
        const field = fields.get(tag);
        if (field) writeEntry(tag, field);
        else block.set(old.entries.get(tag)!.bytes, at);
        at += ENTRY_BYTES;
      }
      view.setUint32(at, old.next, littleEndian);
      at += 4;
    }
    return block;
  }

  /** The block's length without the superseded data at its end, so that repeated edits do not make it grow. */
  #keptLength(edits: { old: Directory; fields: TiffFields }[]): number {
    const superseded: Range[] = edits.map(({ old }) => old);
    let inUse = HEADER_BYTES;
    for (const { old, fields } of edits) {
      for (const [tag, { data }] of old.entries) {
        if (data && fields.has(tag)) superseded.push(data);
        else if (data) inUse = Math.max(inUse, data.end);
      }
    }
    let length = this.#bytes.length;
    for (const { start, end } of superseded.sort((a, b) => b.start - a.start)) {
      if (start >= inUse && start < length && even(end) >= length) length = start;
    }
    return length;
  }

  #readDirectory(start: number): Directory {
    const block = this.#bytes;
    const view = viewOf(block);
    const entries = new Map<number, Entry>();
    if (start < HEADER_BYTES || start + 2 > block.length) return { start: 0, end: 0, entries, next: 0 };
    const nextAt = start + 2 + view.getUint16(start, this.littleEndian) * ENTRY_BYTES;
    for (let at = start + 2; at + ENTRY_BYTES <= Math.min(nextAt, block.length); at += ENTRY_BYTES) {
      const type = view.getUint16(at + 2, this.littleEndian);
      const count = view.getUint32(at + 4, this.littleEndian);
      const length = (BYTES_OF_TYPE[type] ?? 0) * count;
      const valueAt = length > 4 ? view.getUint32(at + 8, this.littleEndian) : at + 8;
      const entry: Entry = { bytes: block.subarray(at, at + ENTRY_BYTES) };
      if (length > 0 && valueAt + length <= block.length) {
        entry.field = { type, count, value: block.subarray(valueAt, valueAt + length) };
        if (length > 4) entry.data = { start: valueAt, end: valueAt + length };
      }
      entries.set(view.getUint16(at, this.littleEndian), entry);
    }
    // A directory that runs past the end of the block has no reliable extent.
    if (nextAt + 4 > block.length) return { start: 0, end: 0, entries, next: 0 };
    return { start, end: nextAt + 4, entries, next: view.getUint32(nextAt, this.littleEndian) };
  }
}
