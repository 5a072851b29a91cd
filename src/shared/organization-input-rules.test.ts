import { expect, test } from "vitest";
import { normalizeCustomPatientId, validateOrganizationSubmissionName } from "./organization-input-rules.ts";

test.each([
  ["", " ab-12/\\ ", "AB-12/\\"],
  ["", "", null],
  ["", "A".repeat(15), "A".repeat(15)],
  ["", "A".repeat(16), "Patient ID is invalid"],
  ["", "A 1", "Patient ID is invalid"],
  ["", "..", "Patient ID is invalid"],
  ["only_with_id", " ", "This organization requires a custom patient ID"],
  ["ONLY_AUTOMATIC", "7", "This organization only permits automatically assigned patient IDs"],
  ["ONLY_AUTOMATIC", "", null],
])("in mode %j the patient id %j gives %j", (mode, typed, expected) => {
  const organization = { config: { PATIENT_ID_MODE: mode }, inputsValidationConfig: null };
  const { id, error } = normalizeCustomPatientId(typed, organization);
  expect(error ?? id).toBe(expected);
});

test.each([
  ["[0-9]{1,4}|x", " 123 ", { valid: true, name: "123" }],
  ["[0-9]{1,4}|x", "12345", { valid: false }],
  ["[0-9]{1,4}|x", "ax", { valid: false }],
  ["[", "anything", { valid: true, invalidConfiguredRegex: true }],
  ["[", " ", { valid: false, invalidConfiguredRegex: false }],
  [" ", "java", { valid: true }],
  [" ", "123", { valid: false }],
])("with the expression %j the name %j gives %j", (expression, name, expected) => {
  const inputsValidationConfig = {
    submissionNameValidationJSRegex: expression,
    submissionNameValidationJavaRegex: "java",
    submissionDescriptionAllowed: true,
  };
  expect(validateOrganizationSubmissionName(name, { config: {}, inputsValidationConfig })).toMatchObject(
    expected,
  );
});
