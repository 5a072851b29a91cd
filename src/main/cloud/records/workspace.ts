import { PRIVATE_WORKSPACE_ID } from "../../../shared/constants.ts";
import type {
  CloudBootstrapResult,
  CloudFolder,
  CloudFolderNode,
  CloudPatient,
  CloudProject,
  FolderRequest,
  PatientRequest,
  ProjectRequest,
} from "../../../shared/contract/index.ts";
import { normalizeCustomPatientId } from "../../../shared/organization-input-rules.ts";
import { ExpectedUserError } from "../../foundation/expected-user-error.ts";
import { safeString } from "../../foundation/utils.ts";
import { type ApiClient, apiPath } from "../api/api-client.ts";
import type { Organizations } from "./organizations.ts";
import {
  asList,
  asRecord,
  normalizeId,
  toFolderTree,
  toNumberedPatient,
  toPatient,
  toProject,
} from "./responses.ts";

const PROJECT_TYPE_DIAGNOSIS_COLLECTION = "DIAGNOSIS_COLLECTION";
const PROJECT_TYPE_MIXED_COLLECTION = "MIXED_COLLECTION";

/** The patients, projects and folders under which a submission can be filed. */
export class Workspace {
  readonly #api: ApiClient;
  readonly #organizations: Organizations;

  constructor(api: ApiClient, organizations: Organizations) {
    this.#api = api;
    this.#organizations = organizations;
  }

  /** Loads the requested workspace; if that is not on offer, the first organisation or else the private one. */
  async cloudBootstrap(requestedId?: string | null): Promise<CloudBootstrapResult> {
    const organizations = await this.#organizations.list();
    const selected = organizations.find(({ id }) => id === safeString(requestedId)) ?? organizations[1];
    const organizationId = selected?.id ?? PRIVATE_WORKSPACE_ID;
    const userPermissions = await this.#organizations.getUserPermissions(organizationId);
    const [patients, projects] = await Promise.all([
      this.#getPatients(organizationId),
      this.#getMyProjectsWithPermissions(organizationId),
    ]);
    return { organizations, patients, projects, userPermissions, selectedOrganizationId: organizationId };
  }

  async cloudFolders(projectId?: string, organizationId?: string | null): Promise<CloudFolderNode[]> {
    const id = safeString(projectId);
    if (!id) return [];
    return toFolderTree(await this.#api.requestJson(apiPath`folders/project/${id}/tree`, { organizationId }));
  }

  async createPatient({ organizationId, patientId }: PatientRequest): Promise<CloudPatient> {
    const policy = await this.#organizations.getOrganizationInputPolicy(organizationId);
    const { id, error } = normalizeCustomPatientId(patientId, policy);
    if (error) throw new Error(error);
    if (!id)
      return toNumberedPatient(await this.#api.requestJson("patients", { method: "POST", organizationId }));
    // The PUT succeeds for an existing id too, so that the transport can repeat it after a lost response.
    const patients = await this.#getPatients(organizationId);
    if (patients.some((patient) => patient.id.toUpperCase() === id))
      throw new ExpectedUserError("The patient ID already exists", "APP_ERROR_PATIENT_EXISTS");
    await this.#api.send(apiPath`patients/${id}`, { method: "PUT", organizationId });
    return { id, number: 0 };
  }

  async createProject(request: Partial<ProjectRequest>): Promise<CloudProject> {
    const project = {
      name: safeString(request.name),
      description: safeString(request.description),
      type: safeString(request.type) || PROJECT_TYPE_DIAGNOSIS_COLLECTION,
    };
    if (!project.name) throw new Error("Project name is required");
    const response = await this.#api.postJson("projects", request.organizationId, project);
    return { id: normalizeId(response), ...project };
  }

  async createFolder(request: Partial<FolderRequest>): Promise<CloudFolder> {
    const folder = {
      projectId: safeString(request.projectId),
      parentFolderId: safeString(request.parentFolderId) || null,
      name: safeString(request.name),
      description: safeString(request.description),
    };
    if (!folder.projectId) throw new Error("projectId is required");
    if (!folder.name) throw new Error("Folder name is required");
    const response = await this.#api.postJson("folders", request.organizationId, folder);
    return { id: normalizeId(response), ...folder };
  }

  async #getPatients(organizationId: string | null | undefined): Promise<CloudPatient[]> {
    const response = await this.#api.requestJson("patients", { organizationId });
    return asList(response)
      .map(toPatient)
      .sort((a, b) => a.id.localeCompare(b.id));
  }

  /** Only the projects in which the user may create a capillaroscopy. */
  async #getMyProjectsWithPermissions(organizationId: string): Promise<CloudProject[]> {
    const projects = await this.#api.requestJson("projects/my-projects", { organizationId });
    const granted = await this.#api.requestJson("projects/my-projects/permissions", { organizationId });
    const types = [PROJECT_TYPE_DIAGNOSIS_COLLECTION, PROJECT_TYPE_MIXED_COLLECTION];
    return asList(projects)
      .map((project) => toProject(project, asList(asRecord(granted)[normalizeId(project)])))
      .filter(
        ({ id, type, permissions }) =>
          id && types.includes(type.toUpperCase()) && permissions.createSubmissions,
      )
      .sort((a, b) => a.name.localeCompare(b.name));
  }
}
