// Model files: plain ONNX, or the "OQE1" container (magic, IV, AES-128-GCM ciphertext, tag).
import { createDecipheriv } from "node:crypto";
import { readFile } from "node:fs/promises";

const ENCRYPTION_MAGIC = "OQE1";
const ENCRYPTION_IV_BYTES = 12;
const TAG_BYTES = 16;
const HEADER_BYTES = ENCRYPTION_MAGIC.length + ENCRYPTION_IV_BYTES;
const KEY_VARIABLE = "ORBELLE_MODEL_ENCRYPTION_KEY_HEX";

/** The bytes of a model. Only the file's name decides whether the file is a container. */
export async function decryptIfNeeded(path: string): Promise<Uint8Array> {
  const file = await readFile(path);
  if (!path.toLowerCase().endsWith(".enc")) return file;
  if (file.length <= HEADER_BYTES) throw new Error(`Encrypted model is too short: ${path}`);
  if (file.toString("latin1", 0, ENCRYPTION_MAGIC.length) !== ENCRYPTION_MAGIC) {
    throw new Error(`Encrypted model has invalid header: ${path}`);
  }
  if (file.length <= HEADER_BYTES + TAG_BYTES)
    throw new Error(`Encrypted model ciphertext is too short: ${path}`);
  const ENCRYPTION_KEY_HEX = process.env[KEY_VARIABLE]?.trim() ?? "";
  if (!/^[\da-f]{32}$/i.test(ENCRYPTION_KEY_HEX)) {
    throw new Error(`Encrypted model needs its key, 32 hexadecimal characters in ${KEY_VARIABLE}: ${path}`);
  }
  const iv = file.subarray(ENCRYPTION_MAGIC.length, HEADER_BYTES);
  const decipher = createDecipheriv("aes-128-gcm", Buffer.from(ENCRYPTION_KEY_HEX, "hex"), iv);
  decipher.setAuthTag(file.subarray(-TAG_BYTES));
  return Buffer.concat([decipher.update(file.subarray(HEADER_BYTES, -TAG_BYTES)), decipher.final()]);
}
