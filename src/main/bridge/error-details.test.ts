/*
 * Checks which fields ipcErrorDetails gathers from nested errors and what text errorMessage makes
 * of values without a message.
 */
import { expect, test } from "vitest";
import { errorMessage, ipcErrorDetails } from "./error-details.ts";

/**
 * Assigning the fields can also replace the name; without that an error reports the inherited
 * "Error", which the rows below expect.
 */
const fail = (fields: object, cause?: unknown) => Object.assign(new Error("failed", { cause }), fields);

// In the httpStatus row, 0 hides the 503 beside it, since ?? passes over null and undefined alone.
// Being no positive number it is not taken either, so the 504 of the cause wins.
test.each<[string, unknown, unknown]>([
  ["a thrown text has none", "no camera", undefined],
  [
    "a cause fills what the error leaves open",
    fail({ name: "Outer" }, fail({ name: "Inner", code: "APP_ERROR_X", status: 409 })),
    { name: "Outer", code: "APP_ERROR_X", httpStatus: 409 },
  ],
  [
    "status counts only without httpStatus",
    fail({ httpStatus: 0, status: 503 }, { httpStatus: 504 }),
    { name: "Error", httpStatus: 504 },
  ],
  ["an empty code is none", fail({ code: "" }, { code: "INNER" }), { name: "Error", code: "INNER" }],
  [
    "a wait of 0 is kept",
    fail({ retryable: false, retryAfterMs: 0 }),
    { name: "Error", retryable: false, retryAfterMs: 0 },
  ],
  ["a wait that is no time is not", fail({ retryAfterMs: -1 }, { retryAfterMs: "soon" }), { name: "Error" }],
  [
    "the fifth error is not seen",
    fail({}, fail({}, fail({}, fail({}, { code: "DEEP" })))),
    { name: "Error" },
  ],
])("%s", (_, thrown, details) => {
  expect(ipcErrorDetails(thrown)).toEqual(details);
});

test("an error without a message is converted to a string", () => {
  expect([new TypeError(), "no camera", null].map(errorMessage)).toEqual(["TypeError", "no camera", "null"]);
});
