import { createLogger } from "../../foundation/app-logger.ts";
import { safeString } from "../../foundation/utils.ts";
import {
  createCapillaroscopyWithCamera,
  loadCapillaroscopyWithCamera,
} from "../../web-view/camera-requests.ts";
import { submissionUrl } from "../../web-view/submission-url.ts";
import type { Handlers } from "../gate.ts";

const log = createLogger("main:ipc");

export function webViewHandlers() {
  return {
    "ui:create-capillaroscopy-with-camera": createCapillaroscopyWithCamera,
    "ui:load-capillaroscopy-with-camera": loadCapillaroscopyWithCamera,
    "cloud:view:open": (request) => {
      log.info("Cloud view requested (no-op in embedded mode)", { url: request?.url ?? null });
      return { opened: true };
    },
    "cloud:view:open-submission": (request) => ({
      opened: true,
      url: submissionUrl(safeString(request?.submissionId)),
    }),
  } satisfies Partial<Handlers>;
}
