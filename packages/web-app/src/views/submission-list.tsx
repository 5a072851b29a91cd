import type { FolderNode, Organization, SubmissionPage } from "@vistrel/api-server/contract";
import { describePatient } from "@vistrel/api-server/terms";
import { useEffect, useState } from "preact/hooks";
import {
  type Filter,
  loadFolders,
  loadOrganizations,
  loadProjects,
  loadSubmissions,
  PAGE_SIZE,
  PRIVATE_WORKSPACE,
} from "../api.ts";
import { desktop, succeeded } from "../desktop.ts";
import { useAction, useLoad } from "../hooks.ts";
import { formatDate, t } from "../language.ts";
import { listPath, navigate, submissionPath } from "../router.ts";
import { session, signOut } from "../session.ts";
import { Alert, Heading, Icon, Pending, Plate } from "./common.tsx";

const NO_FILTER: Filter = { search: "", projectId: "", folderId: "", offset: 0 };
const LAST_WORKSPACE_KEY = "workspace";

/** Filters by workspace. They survive a look at a capillaroscopy, but stay out of URLs, which get logged. */
const filters = new Map<string, Filter>();
session.subscribe(() => filters.clear());

/** Without a workspace in the URL: the last one used, else the first organisation, as in the upload dialog. */
function defaultWorkspace(organizations: Organization[]): string {
  const ids = [...organizations.map(({ id }) => id), PRIVATE_WORKSPACE];
  return ids.find((id) => id === localStorage.getItem(LAST_WORKSPACE_KEY)) ?? ids[0]!;
}

export function SubmissionList({ workspaceId }: { workspaceId?: string }) {
  const organizations = useLoad(loadOrganizations, []);
  if (!organizations.data) return <Pending {...organizations} />;
  const id = workspaceId ?? defaultWorkspace(organizations.data);
  return <Workspace id={id} organizations={organizations.data} />;
}

function Workspace({ id, organizations }: { id: string; organizations: Organization[] }) {
  const [filter, setFilter] = useState(filters.get(id) ?? NO_FILTER);
  const change = (patch: Partial<Filter>) => setFilter({ ...filter, offset: 0, ...patch });
  useEffect(() => void filters.set(id, filter), [id, filter]);
  const page = useLoad(async () => ({ ...(await loadSubmissions(id, filter)), filter }), [id, filter]);
  const { projectId, folderId } = filter;
  const create = useAction(() =>
    succeeded(desktop?.createCapillaroscopyWithCamera({ organizationId: id, projectId, folderId })),
  );
  const leave = useAction(signOut);
  const user = session.value;

  return (
    <div class="view list">
      <header class="title-row">
        <Heading>{t("capillaroscopies")}</Heading>
        <span class="user">{user.state === "signed-in" && user.userName}</span>
        <button type="button" class="button quiet" onClick={() => leave.run()}>
          {t("signOut")}
        </button>
        {desktop && (
          <button type="button" class="button primary large" onClick={() => create.run()}>
            <Icon name="plus" />
            {t("newCapillaroscopy")}
          </button>
        )}
      </header>
      <Alert error={create.error} text={t("captureFailed")} />
      <Alert error={leave.error} text={t("signOutFailed")} />
      <search class="filters">
        <label class="search">
          <Icon name="magnifier" />
          <input
            class="field"
            type="search"
            maxLength={200}
            aria-label={t("search")}
            placeholder={t("search")}
            value={filter.search}
            onInput={(event) => change({ search: event.currentTarget.value })}
          />
        </label>
        {organizations.length > 0 && (
          <Choice
            label={t("workspace")}
            value={id}
            options={[{ id: PRIVATE_WORKSPACE, name: t("privateWorkspace") }, ...organizations]}
            onChange={(chosen) => {
              localStorage.setItem(LAST_WORKSPACE_KEY, chosen);
              navigate(listPath(chosen));
            }}
          />
        )}
        {/* Mounted anew after a failure, so that Retry also loads the projects again. */}
        {!page.error && <ProjectChoice workspaceId={id} filter={filter} change={change} />}
      </search>
      {page.data ? <Results workspaceId={id} page={page.data} change={change} /> : <Pending {...page} />}
    </div>
  );
}

type Option = { id: string; name: string };
type ChangeFilter = (patch: Partial<Filter>) => void;

function Choice(props: { label: string; value: string; options: Option[]; onChange(id: string): void }) {
  return (
    <label class="pick">
      <span>{props.label}</span>
      <select
        value={props.value}
        disabled={props.options.length < 2}
        onChange={(event) => props.onChange(event.currentTarget.value)}
      >
        {props.options.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
    </label>
  );
}

const folderOptions = (nodes: FolderNode[], prefix = ""): Option[] =>
  nodes.flatMap(({ folder, children }) => [
    { id: folder.id, name: prefix + folder.name },
    ...folderOptions(children, `${prefix}${folder.name} / `),
  ]);

function ProjectChoice({
  workspaceId,
  filter,
  change,
}: {
  workspaceId: string;
  filter: Filter;
  change: ChangeFilter;
}) {
  const { projectId, folderId } = filter;
  const projects = useLoad(() => loadProjects(workspaceId), [workspaceId]);
  const folders = useLoad(
    async () => (projectId ? loadFolders(workspaceId, projectId) : []),
    [workspaceId, projectId],
  );
  return (
    <>
      <Choice
        label={t("project")}
        value={projectId}
        options={[{ id: "", name: t("allProjects") }, ...(projects.data ?? [])]}
        onChange={(id) => change({ projectId: id, folderId: "" })}
      />
      <Choice
        label={t("folder")}
        value={folderId}
        options={[{ id: "", name: t("allFolders") }, ...folderOptions(folders.data ?? [])]}
        onChange={(id) => change({ folderId: id })}
      />
    </>
  );
}

function Results(props: {
  workspaceId: string;
  page: SubmissionPage & { filter: Filter };
  change: ChangeFilter;
}) {
  const { submissions, total, filter } = props.page;
  if (total === 0)
    return filter.search || filter.projectId ? (
      <Plate icon="magnifier" title={t("noMatchTitle")} text={t("noMatchText")}>
        <button type="button" class="button" onClick={() => props.change(NO_FILTER)}>
          {t("clearFilters")}
        </button>
      </Plate>
    ) : (
      <Plate icon="microscope" title={t("emptyTitle")} text={t("emptyText")} />
    );

  const pageButton = (label: string, icon: string, offset: number) => {
    const exists = offset >= 0 && offset < total;
    return (
      <button
        type="button"
        class="button square"
        aria-label={label}
        aria-disabled={!exists}
        onClick={() => exists && props.change({ offset })}
      >
        <Icon name={icon} />
      </button>
    );
  };
  return (
    <>
      <div class="rows" key={filter.offset}>
        <table>
          <thead>
            <tr>
              {(["patient", "name", "date", "project", "folder", "photos"] as const).map((column) => (
                <th key={column} scope="col" class={column}>
                  {t(column)}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {submissions.map((row) => (
              <tr key={row.id}>
                <td class={row.patientId ? "patient" : "muted"}>
                  {describePatient(row.patientId) ?? t("noPatient")}
                </td>
                <td>
                  <a href={submissionPath(props.workspaceId, row.id)}>{row.name}</a>
                </td>
                <td>{formatDate(row.createdAt)}</td>
                <td>{row.projectName}</td>
                <td>{row.folderName}</td>
                <td class="photos">{row.imageCount}</td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <footer class="pager">
        <span role="status">
          {t("range", { first: filter.offset + 1, last: filter.offset + submissions.length, total })}
        </span>
        {total > PAGE_SIZE && pageButton(t("previousPage"), "left", filter.offset - PAGE_SIZE)}
        {total > PAGE_SIZE && pageButton(t("nextPage"), "right", filter.offset + PAGE_SIZE)}
      </footer>
    </>
  );
}
