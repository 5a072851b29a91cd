import { expect, it } from "vitest";
import type { SubmissionDetails } from "../../shared/contract/index.ts";
import { state } from "../core/state.ts";
import { capillaroscopyContextParts } from "./submission-context.ts";

const context = () =>
  capillaroscopyContextParts()
    .map(([, text]) => text)
    .join("  •  ");

const folder = (id: string, name: string, children: object[] = []) => ({ folder: { id, name }, children });

it.each([
  [null, ""],
  [{ id: "s1", name: " " }, "s1"],
  [
    { id: "s1", name: "Visit 2", patientId: "P7", projectId: "p", folderId: "deep" },
    "Patient: P7  •  Study  •  Week 4  •  Visit 2",
  ],
  [{ id: "s1", name: "Visit 2", patientId: "!12" }, "Patient: #12  •  Visit 2"],
  [{ id: "s1", name: "Visit 2", projectId: "unknown", folderId: "gone" }, "Visit 2"],
])("names the submission %j as %j", (submission, text) => {
  state.activeCaptureSubmission = submission as SubmissionDetails | null;
  Object.assign(state.cloud, {
    projects: [{ id: "p", name: "Study" }],
    foldersByProject: { p: [folder("top", "2026", [folder("deep", "Week 4")])] },
  });
  expect(context()).toBe(text);
});

it("names the private workspace in the current language", () => {
  state.activeCaptureSubmission = { id: "s1" } as SubmissionDetails;
  state.activeCaptureSubmissionOrganizationId = "private";
  Object.assign(state.cloud, { organizations: [{ id: "private", name: "Your private workspace" }] });
  state.settings = { ...state.settings, language: "de" };
  expect(context()).toBe("Ihr privater Arbeitsbereich  •  s1");
});
