/*
 * Loads the user's organisations from the API and answers what the user may enter and do in them.
 * `list` refreshes the remembered list, and `getOrganizationInputPolicy` looks up rules there,
 * loading it first when the id is not found. Permissions are not remembered: they are worked out
 * from freshly requested roles. The private workspace is built in and needs no request for its
 * rules or permissions.
 */
import { PRIVATE_WORKSPACE_ID } from "../../../shared/constants.ts";
import type { CloudBootstrapResult, CloudOrganization } from "../../../shared/contract/index.ts";
import type { OrganizationInputPolicy } from "../../../shared/organization-input-rules.ts";
import { type ApiClient, normalizeOrganizationId } from "../api/api-client.ts";
import { hasHttpStatus } from "../api/http.ts";
import { asList, toOrganization } from "./responses.ts";

const ROLE_ADMIN = "ADMIN";
const ROLE_ORG_ADMIN = "ORGANIZATION_ADMIN";
const ROLE_PROJECT_CREATOR = "PROJECT_CREATOR";
const ROLE_PROJECT_MANAGER = "PROJECT_MANAGER";
const ROLE_PATIENTS_CREATOR = "PATIENTS_CREATOR";
const ROLE_PATIENTS_MANAGER = "PATIENTS_MANAGER";

/**
 * The empty id stands for a record whose id was missing or mistyped. The private workspace is left
 * out because `list` puts its own entry first.
 */
const NOT_OFFERED = ["", PRIVATE_WORKSPACE_ID, "---template---"];
const PRIVATE_WORKSPACE: CloudOrganization = {
  id: PRIVATE_WORKSPACE_ID,
  type: "PRIVATE",
  name: "Private workspace",
  description: "Your personal workspace",
  config: {},
  inputsValidationConfig: null,
};

/** The user's organisations, with their input rules and the user's permissions in them. */
export class Organizations {
  readonly #api: ApiClient;
  /** The latest list, kept for its input rules. */
  #known: CloudOrganization[] = [];

  constructor(api: ApiClient) {
    this.#api = api;
  }

  /** The workspaces on offer: the private one first, then the organisations by name. */
  async list(): Promise<CloudOrganization[]> {
    const response = await this.#api.requestJson("organizations/my-organizations");
    this.#known = asList(response).map(toOrganization);
    // `#known` keeps the entries that are not offered, so their rules can still be found. `filter`
    // also makes a new array, so the sort below does not reorder `#known`.
    const offered = this.#known.filter(({ id }) => !NOT_OFFERED.includes(id));
    return [PRIVATE_WORKSPACE, ...offered.sort((a, b) => a.name.localeCompare(b.name))];
  }

  async getOrganizationInputPolicy(organizationId: unknown): Promise<OrganizationInputPolicy> {
    const id = normalizeOrganizationId(organizationId);
    if (!id) return PRIVATE_WORKSPACE;
    // A function rather than a value, because `list` replaces `#known` and the search has to run
    // again on the new array.
    const find = () => this.#known.find((organization) => organization.id === id);
    if (!find()) await this.list();
    const organization = find();
    // An organisation still unknown after the reload is an error, so its input is not accepted as
    // if it had no rules.
    if (!organization) throw new Error("The selected organization configuration is unavailable");
    return organization;
  }

  async getUserPermissions(organizationId: string): Promise<CloudBootstrapResult["userPermissions"]> {
    const owner = organizationId === PRIVATE_WORKSPACE_ID;
    const roles = owner ? new Set() : await this.#getRoles(organizationId);
    // Each level includes the ones below it: admin implies managing, and managing implies
    // creating. `PATIENTS_MANAGER` alone gives `managePatients` and `createPatients`, but nothing
    // for projects.
    const admin = owner || roles.has(ROLE_ADMIN) || roles.has(ROLE_ORG_ADMIN);
    const managePatients = admin || roles.has(ROLE_PATIENTS_MANAGER);
    const manageProjects = admin || roles.has(ROLE_PROJECT_MANAGER);
    return {
      owner,
      admin,
      createPatients: managePatients || roles.has(ROLE_PATIENTS_CREATOR),
      managePatients,
      createProjects: manageProjects || roles.has(ROLE_PROJECT_CREATOR),
      manageProjects,
    };
  }

  clearCache(): void {
    // The next policy lookup for an organisation then fetches the list again.
    this.#known = [];
  }

  /**
   * Joins the roles from both endpoints. A refused admin request yields undefined, which `asList`
   * turns into no roles; any other failure rejects the whole call, so permissions are not worked
   * out from half an answer.
   */
  async #getRoles(organizationId: string): Promise<Set<unknown>> {
    const lists = await Promise.all([
      this.#api.requestJson("admin/users/self/roles", { organizationId }).catch((error: unknown) => {
        // The API may refuse this endpoint to ordinary users.
        if (!hasHttpStatus(error, 403, 404)) throw error;
      }),
      this.#api.requestJson("users/self/roles", { organizationId }),
    ]);
    return new Set(lists.flatMap(asList));
  }
}
