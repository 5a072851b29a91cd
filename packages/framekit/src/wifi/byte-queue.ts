/** A FIFO of bytes in one contiguous buffer. Appending takes amortized constant time per byte. */
export class ByteQueue {
  #memory = Buffer.alloc(0);
  #start = 0;
  #end = 0;

  /** Valid until the next `append`. */
  get bytes(): Buffer {
    return this.#memory.subarray(this.#start, this.#end);
  }

  get length(): number {
    return this.#end - this.#start;
  }

  append(chunk: Uint8Array): void {
    if (this.#end + chunk.length > this.#memory.length) {
      const { bytes } = this;
      const wanted = 2 * (bytes.length + chunk.length);
      if (wanted > this.#memory.length) this.#memory = Buffer.allocUnsafe(wanted);
      this.#end = bytes.copy(this.#memory);
      this.#start = 0;
    }
    this.#memory.set(chunk, this.#end);
    this.#end += chunk.length;
  }

  /** Removes `count` bytes and returns a copy of them. */
  take(count: number): Buffer {
    const taken = Buffer.from(this.bytes.subarray(0, count));
    this.skip(count);
    return taken;
  }

  skip(count: number): void {
    this.#start += count;
  }
}
