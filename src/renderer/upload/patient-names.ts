import type { CloudOrganization, CloudPatient } from "../../shared/contract/index.ts";
import {
  organizationSubmissionNameRegex,
  validateOrganizationSubmissionName,
} from "../../shared/organization-input-rules.ts";
import { PATIENT_ID_BY_NUMBER_RESERVED_REGEX } from "../core/state.ts";
import { currentDateTag } from "../core/utilities.ts";

const isNumberedByServer = ({ id }: CloudPatient) => PATIENT_ID_BY_NUMBER_RESERVED_REGEX.test(id);

const patientNumber = ({ number }: CloudPatient) => (Number.isFinite(number) ? number : 0);

export function toPatientLabel(patient: CloudPatient): string {
  const number = `#${patientNumber(patient)}`;
  return isNumberedByServer(patient) ? number : `${patient.id} (${number})`;
}

/** The submission name to propose for a patient; empty when the organization's rule accepts none. */
export function patientToSubmissionName(
  patient: CloudPatient | null,
  organization: CloudOrganization | null,
): string {
  if (!patient?.id) return "";
  const number = String(patientNumber(patient));
  const checks = [patient.id, number].map((name) => validateOrganizationSubmissionName(name, organization));
  if (organizationSubmissionNameRegex(organization) && !checks.some((check) => check.invalidConfiguredRegex))
    return checks.find((check) => check.valid)?.name ?? "";
  return `${isNumberedByServer(patient) ? `#${number}` : patient.id} ${currentDateTag()}`;
}

/** Finds a new patient in the reloaded list, where the server may have given the patient another id. */
export function findCreatedPatient(patients: readonly CloudPatient[], created: CloudPatient) {
  const number = patientNumber(created);
  return (
    patients.find(({ id }) => id === created.id) ??
    patients.find(({ id }) => id.toUpperCase() === created.id.toUpperCase()) ??
    (number > 0
      ? (patients.find((patient) => patient.number === number) ??
        patients.find(({ id }) => id === `!${number}`))
      : undefined)
  );
}
