import type { Submission } from "@vistrel/api-server/contract";
import { comparePositions, describePatient } from "@vistrel/api-server/terms";
import { useState } from "preact/hooks";
import { loadReport, loadSubmission, type Photo } from "../api.ts";
import { desktop, succeeded } from "../desktop.ts";
import { useAction, useLoad } from "../hooks.ts";
import { formatDate, language, t } from "../language.ts";
import { listPath } from "../router.ts";
import { Alert, Heading, Icon, Pending, RetryButton } from "./common.tsx";
import { PhotoGrid } from "./photo-grid.tsx";
import { PhotoViewer } from "./photo-viewer.tsx";

export function SubmissionView({ workspaceId, submissionId }: { workspaceId: string; submissionId: string }) {
  const loaded = useLoad(() => loadSubmission(workspaceId, submissionId), [workspaceId, submissionId]);
  return (
    <div class="view">
      <nav>
        <a class="button quiet back" href={listPath(workspaceId)}>
          <Icon name="left" />
          {t("capillaroscopies")}
        </a>
      </nav>
      {loaded.data ? (
        <Details workspaceId={workspaceId} submission={loaded.data} reload={loaded.reload} />
      ) : (
        <Pending {...loaded} />
      )}
    </div>
  );
}

async function saveReport(workspaceId: string, { id, patientId, name }: Submission): Promise<void> {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(await loadReport(workspaceId, id, language.peek()));
  const patient = describePatient(patientId);
  // The name that the program proposes already starts with the patient's id.
  const prefix = patient && !name.startsWith(`${patient} `) ? `${patient} ` : "";
  link.download = `${prefix}${name}.docx`;
  link.click();
  URL.revokeObjectURL(link.href);
}

function Details(props: {
  workspaceId: string;
  submission: Submission & { photos: Photo[] };
  reload(): void;
}) {
  const { workspaceId, submission } = props;
  const photos = submission.photos.toSorted(comparePositions);
  const [viewed, setViewed] = useState<Photo>();
  const [photoFailed, setPhotoFailed] = useState(false);
  const report = useAction(() => saveReport(workspaceId, submission));
  const capture = useAction((finger?: string, fingerSector?: string) =>
    succeeded(
      desktop?.loadCapillaroscopyWithCamera({
        organizationId: workspaceId,
        submissionId: submission.id,
        finger,
        fingerSector,
      }),
    ),
  );
  const addPhotos = desktop && submission.editable ? capture.run : undefined;
  const patient = describePatient(submission.patientId) ?? t("noPatient");
  const facts = [
    ["patient", patient],
    ["date", formatDate(submission.createdAt)],
    ["project", submission.projectName],
    ["folder", submission.folderName],
    ["author", submission.author],
    ["photos", String(photos.length)],
    ["description", submission.description],
  ] as const;

  return (
    <>
      <header class="title-row">
        <Heading>{submission.name}</Heading>
        <button type="button" class="button large" aria-disabled={report.busy} onClick={() => report.run()}>
          <Icon name="document" />
          {t(report.busy ? "reportBusy" : "report")}
        </button>
        {addPhotos && (
          <button type="button" class="button primary large" onClick={() => addPhotos()}>
            <Icon name="camera" />
            {t("addPhotos")}
          </button>
        )}
      </header>
      <dl class="facts">
        {facts.map(
          ([key, value]) =>
            value && (
              <div key={key} class={key}>
                <dt>{t(key)}</dt>
                <dd>{value}</dd>
              </div>
            ),
        )}
      </dl>
      <Alert error={report.error} text={t("reportFailed")} />
      <Alert error={capture.error} text={t("captureFailed")} />
      <Alert error={photoFailed} text={t("photosFailed")}>
        <RetryButton onClick={props.reload} />
      </Alert>
      <PhotoGrid photos={photos} onOpen={setViewed} onAdd={addPhotos} onError={() => setPhotoFailed(true)} />
      {viewed && <PhotoViewer patient={patient} photos={photos} photo={viewed} onChange={setViewed} />}
    </>
  );
}
