import type {
  AppSettings,
  CaptureMetadata,
  CaptureRecord,
  SessionInfo,
} from "../../src/shared/contract/index.ts";
import { type Answers, bootstrap, camera, type OpenPage, openPage, settings } from "./open-page.ts";

/** For this time after a change that the user has not made, some controls ignore the mouse. */
export const LATE_MS = 350;

/** A record of the session, by its position such as "L2/A". */
export function capture(
  id: string,
  position: string,
  more: Partial<Omit<CaptureRecord, "metadata">> & { metadata?: Partial<CaptureMetadata> } = {},
): CaptureRecord {
  const [finger, fingerSector] = position.split("/");
  return {
    id,
    path: `/session/${id}.jpeg`,
    fileName: `${id}.jpeg`,
    sessionPath: "/session",
    storageMode: "session",
    ...more,
    metadata: { finger, fingerSector, deviceName: "Microscope", ...more.metadata } as CaptureMetadata,
  };
}

export interface MicroscopePage extends OpenPage {
  /** What the main process holds. */
  session: SessionInfo;
  asked(member: string): unknown[];
  /** What a clinician reads: position, button, message, and whether the picture is live. */
  read(): Promise<{ position: string; button: string; status: string; live: boolean }>;
  cards(): Promise<string[]>;
}

/** The page with a microscope that is ready, a session behind it, and a clock that stands until it is moved. */
export async function openMicroscopePage(
  options: { settings?: Partial<AppSettings>; captures?: CaptureRecord[]; answers?: Answers } = {},
): Promise<MicroscopePage> {
  const captures = options.captures ?? [];
  const session = {
    sessionPath: captures.length ? "/session" : "",
    capturesCount: captures.length,
    captures,
  };
  const opened = await openPage({
    pausedClock: true,
    answers: {
      bootstrap: {
        ...bootstrap,
        cameras: [camera],
        settings: { ...settings, ...options.settings },
        session: structuredClone(session),
      },
      selectCamera: { camera, format: camera.formats[0], startResult: 0, sessionId: 1 },
      capturePhoto: ({ finger, fingerSector }) => {
        const photo = capture(`photo-${session.captures.length + 1}`, `${finger}/${fingerSector}`);
        session.captures.push(photo);
        return photo;
      },
      removeCapture: ({ id }) => {
        const index = session.captures.findIndex((record) => record.id === id);
        if (index >= 0) session.captures.splice(index, 1);
        return { removed: index >= 0 };
      },
      getSessionInfo: () => structuredClone(session),
      ...options.answers,
    },
  });
  const { page } = opened;
  await opened.emit("onCameraStatus", { cameraKey: camera.key, sessionId: 1, state: "ready", message: "" });
  const text = async (selector: string) => ((await page.locator(selector).textContent()) ?? "").trim();
  return {
    ...opened,
    session,
    asked: (member) => opened.calls.filter((call) => call.member === member).map(({ payload }) => payload),
    read: async () => ({
      position: await text("#positionStamp b"),
      button: await text("#captureButton"),
      status: await text("#cameraStatus"),
      live: (await page.locator("#previewHolder > .visible").count()) === 0,
    }),
    cards: () => page.locator(".capture-card strong").allTextContents(),
  };
}
