import { expect, it } from "vitest";
import type { CloudOrganization } from "../../shared/contract/index.ts";
import { currentDateTag } from "../core/utilities.ts";
import { patientToSubmissionName } from "./patient-names.ts";

it.each([
  ["", "!12", `#12 ${currentDateTag()}`],
  ["", "AB-7", `AB-7 ${currentDateTag()}`],
  ["[", "AB-7", `AB-7 ${currentDateTag()}`],
  ["[0-9]{1,4}", "0815", "0815"],
  ["[0-9]{1,4}", "AB-7", "12"],
  ["[A-Z]+", "AB-7", ""],
])("under the rule '%s', patient %s with number 12 gives the name '%s'", (rule, id, name) => {
  const organization = {
    inputsValidationConfig: { submissionNameValidationJSRegex: rule },
  } as CloudOrganization;
  expect(patientToSubmissionName({ id, number: 12 }, organization)).toBe(name);
});
