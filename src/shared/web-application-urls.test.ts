import { expect, test } from "vitest";
import { cloudLoadDisplayUrl, submissionUrl } from "./web-application-urls.ts";

test.each([
  ["", "a/b", null, "_/private/submissions/a%2Fb"],
  ["/$workspace_id/records/$submission_id", "42", "org 1", "org%201/records/42"],
])("submission URL for the template '%s' and the id '%s'", (template, id, workspace, route) => {
  const config = { webApplicationURL: "https://app.test/web", webSubmissionPathTemplate: template };
  expect(submissionUrl(config, id, workspace)).toBe(`https://app.test/web/${route}`);
});

test.each([
  ["", "-"],
  ["https://eva:secret@app.test:8443/a?code=1#token", "https://app.test:8443/a"],
  ["data:text/html,secret", "data:"],
  ["//eva:secret@app.test/a?code=1", "//<redacted>@app.test/a"],
])("'%s' is displayed as '%s'", (address, shown) => {
  expect(cloudLoadDisplayUrl(address)).toBe(shown);
});
