import { MessageChannel } from "node:worker_threads";

/**
 * Frees the memory of arrays that are no longer needed; they are empty afterwards. Left to the garbage collector,
 * dozens of frames or photos pile up, and each new one costs page faults: 10 ms a frame in a virtual machine.
 */
export function freeBuffers(...arrays: (Uint8Array | undefined)[]): void {
  // An array that covers only a part of its buffer may share that buffer with others.
  const buffers = arrays.flatMap((array) =>
    array?.length && array.buffer instanceof ArrayBuffer && array.length === array.buffer.byteLength
      ? array.buffer
      : [],
  );
  // Node.js 20 lacks `ArrayBuffer.prototype.transfer`. A closed port discards what is transferred to it.
  const { port1 } = new MessageChannel();
  port1.close();
  port1.postMessage(null, [...new Set(buffers)]);
}

/**
 * Makes glibc keep up to 32 MB of freed memory for reuse, enough for a photo's burst. By default it returns all but
 * a few megabytes to the system, and the next frames cost page faults again. Freeing a large block raises the limit to
 * twice that block's size: see "dynamic mmap threshold" in mallopt(3). Has no effect with other allocators.
 */
export function keepFreedMemory(): void {
  freeBuffers(new Uint8Array(16 * 1024 * 1024));
}
