import { beforeEach, describe, expect, it } from "vitest";
import type { AppSettings, SubmissionImage } from "../../shared/contract/index.ts";
import { DEFAULT_SETTINGS } from "../../shared/default-settings.ts";
import { type MediaFilter, type PageCapture, state } from "../core/state.ts";
import { captureCountForFinger, captureCountForSector, remoteImageSource } from "./captured-media.ts";
import { reviewFallbackKeysAfterRemoval, reviewImagesInOrder } from "./review-order.ts";
import { autoAdvanceOrder, getCapturesForSelection, visibleSectors } from "./sectors.ts";

const capture = (position: string, more: Partial<PageCapture> = {}) => {
  const [finger, fingerSector] = position.split("/");
  return { id: position, path: `/s/${position}`, metadata: { finger, fingerSector }, ...more } as PageCapture;
};
const image = (imageId: string, more: Partial<SubmissionImage> = {}) =>
  ({ imageId, url: "https://cloud.test/1", ...more }) as SubmissionImage;

function show(options: {
  captures?: PageCapture[];
  images?: SubmissionImage[];
  filter?: MediaFilter;
  settings?: Partial<AppSettings>;
}) {
  state.captures = options.captures ?? [];
  state.activeCaptureSubmission = { images: options.images ?? [] } as typeof state.activeCaptureSubmission;
  state.captureMediaFilter = options.filter ?? "all";
  state.settings = { ...DEFAULT_SETTINGS, ...options.settings };
}

beforeEach(() => show({}));

describe("sectors", () => {
  it("shows a hidden sector while a capture has it, in the fixed order", () => {
    show({
      captures: [capture("L2/D")],
      images: [image("1")],
      settings: { sectorsToShow: ["b", "A", "B", "X"] },
    });
    expect(visibleSectors()).toEqual(["NONE", "A", "B", "D"]);
    show({ settings: { sectorsToShow: ["X"] } });
    expect(visibleSectors()).toEqual(["NONE"]);
  });

  it("lists a video without a position everywhere, and keeps the auto-advance order", () => {
    const captures = ["NONE/NONE", "R4/D", "R4/A"].map((at) => capture(at, { mediaType: "video" }));
    show({ captures, settings: { sectorsToShow: ["A", "B"] } });
    expect(autoAdvanceOrder()).toEqual(["A", "B"]);
    const listed = (selectedFinger: string, selectedSector: string) => {
      Object.assign(state, { selectedFinger, selectedSector });
      return getCapturesForSelection().map(({ id }) => id);
    };
    expect(listed("L2", "A")).toEqual(["NONE/NONE"]);
    expect(listed("R4", "B")).toEqual(["NONE/NONE", "R4/D"]);
  });

  it.each([
    [true, ["ABCD", "NONE", "A", "B"]],
    [false, ["NONE", "ABCD", "A", "B"]],
  ])("visits panoramic views first only when configured (%s)", (autoAdvancePhotosFirstPanoramic, order) => {
    show({ settings: { sectorsToShow: ["B", "A", "ABCD", "NONE"], autoAdvancePhotosFirstPanoramic } });
    expect(autoAdvanceOrder()).toEqual(order);
  });
});

describe("counts", () => {
  const captures = [capture("L2/A"), capture("L2/NONE"), capture("L2/B", { mediaType: "video" })];
  // An image without finger and sector counts at every position.
  const images = [image("1"), image("2", { imageType: "l3", quadrant: "a" })];

  it.each([
    ["all", { L2: 4, L3: 2, R5: 1 }, { "L2/A": 2, "L2/B": 2, "L2/NONE": 2, "L3/A": 2, "L3/B": 1 }],
    ["photos", { L2: 3, L3: 2, R5: 1 }, { "L2/A": 2, "L2/B": 1, "L2/NONE": 2, "L3/A": 2, "L3/B": 1 }],
    ["videos", { L2: 1, L3: 0, R5: 0 }, { "L2/A": 0, "L2/B": 1, "L2/NONE": 0, "L3/A": 0, "L3/B": 0 }],
  ] as const)("of %s", (filter, fingers, positions) => {
    show({ captures, images, filter });
    const count = (position: string) => {
      const [finger, sector] = position.split("/") as ["L2", "A" | undefined];
      return sector ? captureCountForSector(finger, sector) : captureCountForFinger(finger);
    };
    const expected = { ...fingers, ...positions };
    expect(Object.fromEntries(Object.keys(expected).map((key) => [key, count(key)]))).toEqual(expected);
  });
});

describe("the review order", () => {
  const keys = () => reviewImagesInOrder().map(({ key }) => key);

  it("follows the workflow, the submission's images before the session's, unknown positions last", () => {
    show({
      captures: [capture("R5/A"), capture("L2/ABCD"), capture("L3/A"), capture("L2/B"), capture("L2/X")],
      images: [image("x"), image("b", { imageType: "L2", quadrant: "B" }), image("gone", { url: "" })],
    });
    const usual = ["L2/ABCD", "b", "L2/B", "L3/A", "R5/A", "x", "L2/X"];
    expect(keys().map((key) => key.split(":")[1])).toEqual(usual);
  });

  it("lists all panoramic views first when auto-advance does", () => {
    show({
      captures: ["L2/A", "L3/ABCD", "L2/B", "L2/ABCD", "L3/A"].map((position) => capture(position)),
      settings: { autoAdvancePhotosFirstPanoramic: true },
    });
    expect(keys()).toEqual(["L2/ABCD", "L3/ABCD", "L2/A", "L2/B", "L3/A"].map((p) => `capture:${p}`));
  });

  it("lists an item's neighbours nearest first, starting with the next one", () => {
    show({ captures: ["L2/A", "L2/B", "L2/C", "L2/D", "L3/A"].map((position) => capture(position)) });
    const neighbours = (position: string) =>
      reviewFallbackKeysAfterRemoval(`capture:${position}`).map((key) => key.split(":")[1]);
    expect(neighbours("L2/B")).toEqual(["L2/C", "L2/A", "L2/D", "L3/A"]);
    expect(neighbours("L3/A")).toEqual(["L2/D", "L2/C", "L2/B", "L2/A"]);
    expect(neighbours("R5/D")).toEqual([]);
  });
});

it.each([
  ["https://cloud.test/a b", "https://api.test/api", "https://cloud.test/a%20b"],
  ["/images/7", "https://api.test/api", "https://api.test/api/images/7"],
  ["images/7", "https://api.test/api//", "https://api.test/api/images/7"],
  ["/images/7", "", "/images/7"],
  [" ", "https://api.test/api", ""],
])("resolves the image URL %j against %j to %j", (url, apiBaseUrl, expected) => {
  state.auth = { ...state.auth, apiBaseUrl };
  expect(remoteImageSource(image("1", { url }))).toBe(expected);
});
