// The submission's name and description: proposed values, and validation of the name.
import {
  organizationAllowsSubmissionDescription,
  organizationSubmissionNameRegex,
  validateOrganizationSubmissionName,
} from "../../shared/organization-input-rules.ts";
import { dom } from "../core/dom.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { currentDateTag } from "../core/utilities.ts";
import {
  currentOrganization,
  dialogState,
  isStartCaptureDialogMode,
  selectedPatient,
} from "./dialog-state.ts";
import { patientToSubmissionName } from "./patient-names.ts";

const DIGITS_ONLY_MESSAGE_KEY = "identifier_must_be_one_to_four_numbers";

export const submissionName = () => dom.submissionNameInput.value.trim();
export const submissionDescription = () => dom.submissionDescriptionInput.value.trim();

export const selectedOrgDescriptionAllowed = () =>
  organizationAllowsSubmissionDescription(currentOrganization());

const nameFromPatient = () => patientToSubmissionName(selectedPatient(), currentOrganization());

/**
 * Empty when the organization has a name rule, which the dated default would most likely break. Also empty before a new
 * examination and while the wanted patient is missing: without a name, one click cannot go on without the patient.
 */
function fallbackSubmissionName(): string {
  if (isStartCaptureDialogMode() || dialogState.requestedPatientId !== null) return "";
  if (organizationSubmissionNameRegex(currentOrganization())) return "";
  return `${translate("defaultSubmissionPrefix")} ${currentDateTag()}`;
}

export function validateSubmissionName(): { ok: boolean; message: string } {
  const { valid, name, messageKey } = validateOrganizationSubmissionName(
    submissionName(),
    currentOrganization(),
  );
  if (valid) return { ok: true, message: "" };
  if (!name) return { ok: false, message: translate("submissionNameRequired") };
  const isDigitsOnly = messageKey === DIGITS_ONLY_MESSAGE_KEY;
  return {
    ok: false,
    message: translate(isDigitsOnly ? "validationIdentifierDigitsOnly" : "submissionNameInvalidFormat"),
  };
}

/** Marks the name field while the name is invalid. */
export function renderSubmissionNameValidationFeedback() {
  const { ok, message } = validateSubmissionName();
  dom.submissionNameInput.ariaInvalid = String(!ok);
  dom.submissionNameInput.title = message;
  dom.submissionNameInput.setCustomValidity(message);
  // An empty field explains itself; a broken rule does not.
  dom.submissionNameProblem.textContent = submissionName() ? message : "";
}

/** Proposes a name. A name that the user typed stays, unless `forcePatientName` finds a patient's name. */
export function renderCloudUploadDefaults({ forcePatientName = false } = {}) {
  const patientName = nameFromPatient();
  state.submissionNameAutoManaged ||= submissionName() === "" || (forcePatientName && patientName !== "");
  if (state.submissionNameAutoManaged)
    dom.submissionNameInput.value = patientName || fallbackSubmissionName();
}

/** A typed name that equals a proposal may be replaced like a proposal. */
export function syncSubmissionNameAutoManagedFlag() {
  const name = submissionName();
  state.submissionNameAutoManaged =
    name !== "" && [nameFromPatient(), fallbackSubmissionName()].includes(name);
}

export function syncSubmissionDescriptionDefault() {
  state.submissionDescriptionAutoManaged ||= submissionDescription() === "";
  if (state.submissionDescriptionAutoManaged)
    dom.submissionDescriptionInput.value = translate("defaultSubmissionDescription");
}

export function resetSubmissionFields() {
  dom.submissionNameInput.value = "";
  state.submissionNameAutoManaged = false;
  state.submissionDescriptionAutoManaged = true;
  syncSubmissionDescriptionDefault();
}
