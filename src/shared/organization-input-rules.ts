// What an organisation allows a user to enter for a new patient or submission.
import type { CloudOrganization } from "./contract/cloud.ts";

export type OrganizationInputPolicy = Pick<CloudOrganization, "config" | "inputsValidationConfig">;
/** Without an organisation every rule is off. */
type Organization = OrganizationInputPolicy | null | undefined;

const ORGANIZATION_PATIENT_ID_MODE_KEY = "PATIENT_ID_MODE";
export const ORGANIZATION_PATIENT_ID_MODE_ONLY_AUTOMATIC = "ONLY_AUTOMATIC";
export const ORGANIZATION_PATIENT_ID_MODE_ONLY_WITH_ID = "ONLY_WITH_ID";
/** Excludes "." and "..": the id becomes a URL path segment, where they cannot be escaped. */
const PATIENT_ID_VALID_PATTERN = /^(?!\.\.?$)[A-Z0-9\-_+()[\],;.:$!=/\\]{1,15}$/;

export interface SubmissionNameCheck {
  valid: boolean;
  name: string;
  /** Key of the organisation's explanation of its rule, or "". */
  messageKey: string;
  invalidConfiguredRegex: boolean;
}

export function organizationPatientIdMode(organization: Organization): string {
  return text(organization?.config?.[ORGANIZATION_PATIENT_ID_MODE_KEY]).toUpperCase();
}

/** `id` is null when none was typed, or when there is an `error`. */
export function normalizeCustomPatientId(
  value: unknown,
  organization: Organization,
): { id: string | null; error: string | null } {
  const id = text(value).toUpperCase();
  const mode = organizationPatientIdMode(organization);
  if (id && mode === ORGANIZATION_PATIENT_ID_MODE_ONLY_AUTOMATIC) {
    return { id: null, error: "This organization only permits automatically assigned patient IDs" };
  }
  if (!id && mode === ORGANIZATION_PATIENT_ID_MODE_ONLY_WITH_ID) {
    return { id: null, error: "This organization requires a custom patient ID" };
  }
  if (id && !PATIENT_ID_VALID_PATTERN.test(id)) return { id: null, error: "Patient ID is invalid" };
  return { id: id || null, error: null };
}

export function organizationAllowsSubmissionDescription(organization: Organization): boolean {
  return organization?.inputsValidationConfig?.submissionDescriptionAllowed !== false;
}

export function organizationSubmissionNameRegex(organization: Organization): string {
  const rules = organization?.inputsValidationConfig;
  return text(rules?.submissionNameValidationJSRegex) || text(rules?.submissionNameValidationJavaRegex);
}

/** An expression that does not compile accepts every name, so that a typo cannot block a clinic's work. */
export function validateOrganizationSubmissionName(
  value: unknown,
  organization: Organization,
): SubmissionNameCheck {
  const name = text(value);
  const messageKey = text(organization?.inputsValidationConfig?.submissionNameValidationMessageKey);
  const check = { valid: name !== "", name, messageKey, invalidConfiguredRegex: false };
  const expression = organizationSubmissionNameRegex(organization);
  if (!name || !expression) return check;
  try {
    return { ...check, valid: new RegExp(`^(?:${expression})$`).test(name) };
  } catch {
    return { ...check, invalidConfiguredRegex: true };
  }
}

function text(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
