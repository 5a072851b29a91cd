/*
 * Turns any thrown value into one of a fixed set of error kinds, and a kind into the key of a user
 * message. Classification follows the failure and its causes from the outside in and takes the
 * first known code property. Message texts are searched only if no error in the chain has such a
 * code.
 */
import { isRecord } from "../../foundation/utils.ts";

type CaptureSaveErrorKind =
  | "disk-full"
  | "permission-denied"
  | "destination-unavailable"
  | "path-too-long"
  | "resource-limit"
  | "device-unavailable"
  | "network-unavailable"
  | "unknown";

/** Not a code of the system, which reports nothing while it waits for a disk. */
export const DISK_NOT_RESPONDING = "DISK_NOT_RESPONDING";

// The order decides between several codes named in one message.
const ERROR_KIND_BY_CODE = new Map<string, CaptureSaveErrorKind>([
  ["ENOSPC", "disk-full"],
  ["EDQUOT", "disk-full"],
  ["EACCES", "permission-denied"],
  ["EPERM", "permission-denied"],
  ["EROFS", "permission-denied"],
  ["ENOENT", "destination-unavailable"],
  ["ENOTDIR", "destination-unavailable"],
  ["EEXIST", "destination-unavailable"],
  ["EISDIR", "destination-unavailable"],
  ["ENAMETOOLONG", "path-too-long"],
  ["EMFILE", "resource-limit"],
  ["ENFILE", "resource-limit"],
  ["EIO", "device-unavailable"],
  ["ENODEV", "device-unavailable"],
  ["EBUSY", "device-unavailable"],
  ["ENXIO", "device-unavailable"],
  [DISK_NOT_RESPONDING, "device-unavailable"],
  ["ENETDOWN", "network-unavailable"],
  ["ENETUNREACH", "network-unavailable"],
  ["EHOSTUNREACH", "network-unavailable"],
  ["ENOTCONN", "network-unavailable"],
  ["ECONNRESET", "network-unavailable"],
  ["ETIMEDOUT", "network-unavailable"],
]);

/**
 * The satisfies clause makes the compiler demand an entry for each kind, while "as const" keeps
 * the literal key types for callers.
 */
const MESSAGE_KEYS = {
  "disk-full": "captureSaveDiskFullMessage",
  "permission-denied": "captureSavePermissionDeniedMessage",
  "destination-unavailable": "captureSaveDestinationUnavailableMessage",
  "path-too-long": "captureSavePathTooLongMessage",
  "resource-limit": "captureSaveResourceLimitMessage",
  "device-unavailable": "captureSaveDeviceUnavailableMessage",
  "network-unavailable": "captureSaveNetworkUnavailableMessage",
  unknown: "captureSaveUnknownMessage",
} as const satisfies Record<CaptureSaveErrorKind, string>;

/**
 * Counts the failure itself, so at most three causes are followed. The limit also ends a chain
 * whose causes form a loop.
 */
const MAX_CHAIN = 4;

/** Classifies by the error codes in the cause chain, or else by a code named in a message. */
export function classifyCaptureSaveError(failure: unknown): CaptureSaveErrorKind {
  const chain = chainOfCauses(failure);
  for (const link of chain) {
    // A missing code becomes "UNDEFINED", which the table does not hold. Trimming and upper case
    // let "enospc " match ENOSPC.
    const kind = isRecord(link) && ERROR_KIND_BY_CODE.get(String(link.code).trim().toUpperCase());
    if (kind) return kind;
  }
  // Splitting at non-word characters compares whole words only: "XEIO and EIO_2" gives XEIO, AND
  // and EIO_2, and none of them is a code.
  const words = new Set(chain.map(messageOf).join(" ").toUpperCase().split(/\W+/));
  // Walks the table, not the text, so "ENOENT after EACCES" gives permission-denied because EACCES
  // stands earlier in the table.
  for (const [code, kind] of ERROR_KIND_BY_CODE) {
    if (words.has(code)) return kind;
  }
  return "unknown";
}

export function captureSaveErrorMessageKey(kind: CaptureSaveErrorKind) {
  return MESSAGE_KEYS[kind] ?? MESSAGE_KEYS.unknown;
}

function chainOfCauses(failure: unknown): unknown[] {
  const chain: unknown[] = [];
  for (let link = failure; link != null && chain.length < MAX_CHAIN; ) {
    chain.push(link);
    link = isRecord(link) ? link.cause : undefined;
  }
  return chain;
}

function messageOf(link: unknown): string {
  if (typeof link === "string") return link;
  return link instanceof Error ? link.message : "";
}
