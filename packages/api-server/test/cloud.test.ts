/*
 * Tests a running API server over HTTP: tokens, records, access rights, image uploads, bad
 * requests and lost database connections. beforeAll starts one token issuer and one server and
 * makes one photo, which all tests share, so tests stay apart by signing in as random users or by
 * seeding their own organization. A call to as() signs a token and wraps it in a client, through
 * which the other helpers create records. Some checks go past HTTP, to the database through
 * api.sql or to the image folder api.filesDir. A test that switches off the issuer or blocks a
 * folder has to undo it, because later tests use the same server.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { readdir, rm, writeFile } from "node:fs/promises";
import { connect } from "node:net";
import { join } from "node:path";
import { generateKeyPair, UnsecuredJWT } from "jose";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { startCloudApi, type TestApi } from "../../../test/cloud/api.ts";
import { type Client, client, imageForm, photo } from "./client.ts";
import { startTokenIssuer } from "./token-issuer.ts";

/**
 * Goes into the photo's EXIF comment. The server is expected to read 212.4 from it as augments and
 * 1.85 as widthMillimeters.
 */
const SCALE = "Magnification: 212.4;\nImage width: 1.85mm;";

let issuer: Awaited<ReturnType<typeof startTokenIssuer>>;
let api: TestApi;
let jpeg: Buffer<ArrayBuffer>;

beforeAll(async () => {
  // The issuer comes first because the server is started with it.
  issuer = await startTokenIssuer();
  api = await startCloudApi(issuer);
  jpeg = await photo(SCALE);
});
afterAll(async () => {
  // If beforeAll fails halfway, these variables are still undefined; the optional calls keep that
  // first error from being followed by a second one here.
  await api?.stop();
  await issuer?.stop();
});

/**
 * The organization header is left out entirely when no organization is given, and the request then
 * runs in the user's own workspace.
 */
const withToken = (token: string, organization?: string) =>
  client(api.url, {
    authorization: `Bearer ${token}`,
    ...(organization && { "x-orbl-organization": organization }),
  });
/**
 * A random subject makes each call a new user with no records. With a fixed subject such as
 * "owner", the same user can sign in again, with or without an organization.
 */
const as = async (sub: string = randomUUID(), organization?: string) =>
  withToken(await issuer.token({ sub, name: `Dr ${sub}` }), organization);
/**
 * The fields are spread last, so they can add to the defaults or replace them, such as the name.
 */
const newSubmission = (user: Client, fields = {}) =>
  user.create("submissions", { name: "Visit", type: "DIAGNOSIS", ...fields });
const newProject = (user: Client, name = "Study") =>
  user.create("projects", { name, type: "DIAGNOSIS_COLLECTION" });

describe("authentication", () => {
  test("rejects every token that the provider did not issue for this client", async () => {
    const sub = "eva";
    // Each signed token differs from a valid one in a single respect, so a 401 can be traced to
    // that one check. An exp of 1 lies one second after the start of 1970, and an exp of undefined
    // removes the issuer's default expiry.
    const tokens = {
      malformed: "a.b.c",
      expired: await issuer.token({ sub, exp: 1 }),
      withoutExpiry: await issuer.token({ sub, exp: undefined }),
      withoutSubject: await issuer.token({}),
      otherAudience: await issuer.token({ sub, aud: "other" }),
      otherIssuer: await issuer.token({ sub, iss: "https://other.test/" }),
      otherKey: await issuer.token({ sub }, (await generateKeyPair("RS256")).privateKey),
      unsigned: new UnsecuredJWT({ sub, iss: issuer.issuer, aud: issuer.audience, exp: 9e9 }).encode(),
    };
    // The name is passed to expect as its message, so a failure tells which token was accepted.
    for (const [name, token] of Object.entries(tokens))
      expect((await withToken(token).send("GET", "patients")).status, name).toBe(401);
    expect((await client(api.url).send("GET", "patients")).status).toBe(401);
  });

  test("offers no password sign-in", async () => {
    const user = { name: "X", email: "x@example.test", password: "x" };
    // In local mode this path creates the first user; here the route must not exist at all, hence
    // 404 and not 403.
    expect((await client(api.url).send("POST", "auth/local/setup/first-user", user)).status).toBe(404);
  });

  test("does not answer 401, which signs users out, while the provider is unavailable", async () => {
    const user = await as();
    // The provider goes down before the restart, so the new server process cannot have fetched the
    // key set while it was still available.
    issuer.setAvailable(false);
    await api.restart();
    const { status } = await user.send("GET", "patients");
    // The provider comes back before the assertion, so that a failure here does not leave it down
    // for the tests that follow.
    issuer.setAvailable(true);
    expect(status).toBe(500);
    // The same token works again without another restart, so the failed fetch of the keys must not
    // be remembered for good.
    expect(await user.get("patients")).toEqual([]);
  });

  test.each([
    ["DELETE FROM memberships WHERE workspace_id = $1", "USER_NOT_IN_ORGANIZATION"],
    ["UPDATE memberships SET disabled = true WHERE workspace_id = $1", "USER_DISABLED_IN_ORGANIZATION"],
    ["UPDATE workspaces SET disabled = true WHERE id = $1", "ORGANIZATION_DISABLED"],
    [
      "UPDATE users SET disabled = true FROM memberships WHERE user_id = id AND workspace_id = $1",
      "USER_DISABLED",
    ],
  ])("%s locks the user out with %s", async (statement, errorCode) => {
    // The error code doubles as the user's subject. Each row thus has a user of its own, which
    // matters because the last row disables the user and not just a membership.
    const organization = await api.seedOrganization({ name: "Clinic", members: { [errorCode]: ["ADMIN"] } });
    const user = await as(errorCode, organization);
    // Proves that access worked before the statement ran. The very next request has to be refused,
    // so the server may not go on using what it looked up here.
    expect(await user.get("users/self/roles")).toEqual(["ADMIN"]);
    await api.sql(statement, [organization]);
    expect(await user.send("GET", "patients")).toMatchObject({ status: 403, body: { errorCode } });
  });
});

describe("records", () => {
  test("numbers concurrent patients apart, and keeps custom ids out of that range", async () => {
    const user = await as();
    // The three requests run at once, so two of them would get the same number if the server read
    // the last number and raised it in separate, unguarded steps.
    const ids = await Promise.all([1, 2, 3].map(() => user.create("patients")));
    // Sorted because the numbers may be handed out in another order than the requests were sent.
    expect(ids.sort()).toEqual(["!1", "!2", "!3"]);
    // The second PUT repeats the first and must neither fail nor add a patient. The id holds a
    // slash and a backslash, so it has to be encoded to stay one path segment.
    for (const _attempt of [1, 2]) await user.ok("PUT", `patients/${encodeURIComponent("a/1\\b")}`);
    // Skips the three numbered patients. The id comes back in capitals, and the patient still
    // takes the next number, 4.
    expect((await user.get("patients")).slice(3)).toEqual([{ id: "A/1\\B", number: 4 }]);
    // "!4" has the form of the ids that the server gives out itself, "A%20B" decodes to an id with
    // a space, and 16 characters are too many.
    for (const [id, errorCode] of [
      ["!4", "INVALID_PATIENT_ID"],
      ["A%20B", "INVALID_PATIENT_ID"],
      ["A".repeat(16), "PATIENT_ID_TOO_LONG"],
    ])
      expect((await user.send("PUT", `patients/${id}`)).body, id).toMatchObject({ errorCode });
  });

  test("nests folders, and finds submissions by words, patient, project and folder", async () => {
    const user = await as();
    await user.ok("PUT", "patients/P-7");
    const projectId = await newProject(user, "Sclerosis");
    // The year folder lies at the top of the project and the month folder inside it, so the tree
    // has two levels.
    const year = await user.create("folders", { projectId, parentFolderId: null, name: "2026" });
    const month = await user.create("folders", { projectId, parentFolderId: year, name: "März" });
    expect(await user.get(`folders/project/${projectId}/tree`)).toMatchObject([
      { folder: { id: year }, children: [{ folder: { id: month, parentFolderId: year }, children: [] }] },
    ]);
    // The order of creation matters: the expected lists below run from the newest submission to
    // the oldest.
    await newSubmission(user, { name: "First", patientId: "P-7", projectId, folderId: month });
    await newSubmission(user, { name: "Second", projectId });
    await newSubmission(user, { name: "100%", patientId: "P-7" });

    // Text search ignores case and needs every word, though each may match elsewhere: "MÄRZ" is
    // the folder of "First" and "sclero" begins its project's name. "%25" decodes to a percent
    // sign, which must match literally and not as a wildcard. The year folder also finds "First",
    // which lies in the month folder below it.
    const cases: [query: string, names: string[], total?: number][] = [
      ["", ["100%", "Second", "First"]],
      ["search=p-7", ["100%", "First"]],
      ["search=MÄRZ sclero", ["First"]],
      ["search=%25", ["100%"]],
      ["patientId=P-7", ["100%", "First"]],
      [`projectId=${projectId}`, ["Second", "First"]],
      [`folderId=${year}`, ["First"]],
      ["offset=1&limit=1", ["Second"], 3],
    ];
    // The total is the number of names unless a row states it. The last row skips "100%" and
    // returns one entry, "Second", while the total still counts all 3.
    for (const [query, names, total = names.length] of cases)
      expect(await user.get(`submissions?${query}`), query).toMatchObject({
        total,
        submissions: names.map((name) => ({ name })),
      });
  });
});

describe("rights", () => {
  test("a user cannot read, change or download another's records by their ids", async () => {
    // The nurse is a member without any role, so membership alone must not open the owner's
    // records.
    const organization = await api.seedOrganization({
      name: "Clinic",
      members: { owner: ["ADMIN"], nurse: [] },
    });
    const owner = await as("owner", organization);
    const projectId = await newProject(owner);
    const folderId = await owner.create("folders", { projectId, name: "Folder" });
    const id = await newSubmission(owner, { projectId });
    const { imageId } = (await owner.upload(id, imageForm(jpeg))).body;

    // A stranger, a colleague without rights, and the owner in the wrong workspace.
    for (const other of [await as(), await as("nurse", organization), await as("owner")]) {
      // Each of them needs a submission of their own, to try the owner's image id under a path
      // that they may use.
      const own = await newSubmission(other);
      const responses = [
        await other.send("GET", `submissions/${id}`),
        await other.send("GET", `submissions/${id}/images/files/size/FULL/presigned-url`),
        await other.send("GET", `submissions/${id}/report`),
        await other.upload(id, imageForm(jpeg)),
        await other.send("DELETE", `submissions/${id}/images/${imageId}`),
        await other.send("DELETE", `submissions/${own}/images/${imageId}`),
        await other.send("DELETE", `submissions/${own}/images/..%2F${id}%2F${imageId}`),
        await other.send("GET", `folders/project/${projectId}/tree`),
        await other.send("POST", "folders", { projectId, name: "X" }),
        await other.send("POST", "submissions", { name: "X", type: "DIAGNOSIS", projectId, folderId }),
      ];
      // The status is 404 and not 403, so the answer does not reveal that the ids exist.
      expect(responses.map(({ status }) => status)).toEqual(responses.map(() => 404));
      // Only their own submission is listed, so the refused POST requests left nothing behind.
      expect(await other.get("submissions")).toMatchObject({ total: 1, submissions: [{ id: own }] });
      expect(await other.get("projects/my-projects")).toEqual([]);
    }
    // After all attempts the owner still has exactly the one photo: none of the uploads was added
    // and none of the deletions took effect.
    expect(await owner.storedPhotos(id)).toEqual([jpeg]);
  });

  test("a record cannot point to another workspace's patient or another project's folder", async () => {
    const [owner, other] = [await as(), await as()];
    await owner.ok("PUT", "patients/SECRET");
    const folderId = await owner.create("folders", { projectId: await newProject(owner), name: "Folder" });
    // The other user's own, valid project, so that in the rows that use it only the folder can be
    // the reason for the refusal.
    const projectId = await newProject(other);
    const base = { name: "X", type: "DIAGNOSIS" };
    // The third row names a folder but no project, so the folder cannot be checked against one and
    // must be refused as well.
    for (const [path, body] of [
      ["submissions", { ...base, patientId: "SECRET" }],
      ["submissions", { ...base, projectId, folderId }],
      ["submissions", { ...base, folderId }],
      ["folders", { name: "X", projectId, parentFolderId: folderId }],
    ] as const)
      expect((await other.send("POST", path, body)).body).toMatchObject({ errorCode: "INVALID_INPUT_DATA" });
  });

  // Rights come from two sources: roles hold for the workspace, and granted is stored for the
  // single project. The last row has no grant, so the role alone must be enough there.
  test.each([
    { roles: [], granted: ["READ"], allowed: ["read"] },
    {
      roles: ["PATIENTS_CREATOR"],
      granted: ["CREATE_SUBMISSIONS"],
      allowed: ["read", "submission", "patient"],
    },
    { roles: ["PROJECT_CREATOR"], granted: ["CREATE_FOLDERS"], allowed: ["read", "folder", "project"] },
    { roles: [], granted: ["UPDATE"], allowed: ["read", "upload", "submission", "folder"] },
    { roles: ["PROJECT_MANAGER"], allowed: ["read", "upload", "submission", "folder", "project"] },
  ])("roles $roles with project permissions $granted allow $allowed", async ({ roles, granted, allowed }) => {
    const sub = randomUUID();
    const organization = await api.seedOrganization({
      name: "Clinic",
      members: { head: ["ADMIN"], [sub]: roles },
    });
    const [head, user] = [await as("head", organization), await as(sub, organization)];
    const projectId = await newProject(head);
    const id = await newSubmission(head, { projectId });
    if (granted)
      await api.sql("INSERT INTO project_members SELECT $1, id, $3 FROM users WHERE subject = $2", [
        projectId,
        sub,
        granted,
      ]);
    const { imageId } = (await head.upload(id, imageForm(jpeg))).body;
    // The keys are the same words as in the allowed lists of the table, which is how each answer
    // is matched with its expected status.
    const responses = {
      read: await user.send("GET", `submissions/${id}`),
      upload: await user.upload(id, imageForm(jpeg)),
      submission: await user.send("POST", "submissions", { name: "X", type: "DIAGNOSIS", projectId }),
      folder: await user.send("POST", "folders", { name: "X", projectId }),
      patient: await user.send("POST", "patients"),
      project: await user.send("POST", "projects", { name: "X", type: "MIXED_COLLECTION" }),
    };
    // A refusal is 403 here and not 404, because every row lets the user read the project.
    for (const [action, { status }] of Object.entries(responses))
      expect(status, action).toBe(allowed.includes(action) ? 200 : 403);
    // Deleting an image goes with the right to upload, even for an image that someone else
    // uploaded. It comes after the read and upload requests, which still need the submission as it
    // was.
    const deletion = await user.send("DELETE", `submissions/${id}/images/${imageId}`);
    expect(deletion.status).toBe(allowed.includes("upload") ? 204 : 403);
  });

  test("a download link opens only the image that it was signed for", async () => {
    const user = await as();
    const id = await newSubmission(user);
    const [first, second] = [
      (await user.upload(id, imageForm(jpeg))).body,
      (await user.upload(id, imageForm(jpeg))).body,
    ];
    const links = await user.get(`submissions/${id}/images/files/size/FULL/presigned-url`);
    // The signature is the part of the link from its last dot on.
    const signatureOf = (url: string) => url.slice(url.lastIndexOf("."));
    const { url } = links[first.imageId];
    // Puts the second image's signature on the first image's link. Both are genuine and belong to
    // the same submission, so only a signature bound to the image itself gives 403.
    expect((await fetch(url.replace(signatureOf(url), signatureOf(links[second.imageId].url)))).status).toBe(
      403,
    );
    // After the deletion the link still has its valid signature, but the image is gone, hence 404.
    // The file must have left the folder too.
    await user.ok("DELETE", `submissions/${id}/images/${first.imageId}`);
    expect((await fetch(url)).status).toBe(404);
    expect(await readdir(join(api.filesDir, id))).toEqual([`${second.imageId}.jpg`]);
  });
});

describe("uploads", () => {
  test("take size, scale and camera from the JPEG, and never use its file name as a path", async () => {
    const user = await as();
    const id = await newSubmission(user);
    // The server keeps only the last part of the file name, with its non-ASCII letter intact. The
    // position in the path becomes imageType "R4" and quadrant "ABCD".
    const { body: image } = await user.upload(id, imageForm(jpeg, "../../Žilina.jpeg"), "R4/quadrant/ABCD");
    expect(image).toMatchObject({
      imageType: "R4",
      quadrant: "ABCD",
      imageFileName: "Žilina.jpeg",
      imageWidth: 640,
      imageHeight: 480,
      augments: 212.4,
      measurementReference: { sourceName: "Scope 7", widthMillimeters: 1.85 },
    });
    // On disk the file is named after the image id, so the name sent by the client never reaches
    // the file system.
    expect(await readdir(join(api.filesDir, id))).toEqual([`${image.imageId}.jpg`]);

    // This photo has an empty EXIF comment and a path without a quadrant. The upload is still
    // accepted, but augments is absent, not zero or null.
    const { body: uncalibrated } = await user.upload(id, imageForm(await photo()), "UNKNOWN");
    expect(uncalibrated).toMatchObject({ imageType: "UNKNOWN", quadrant: "NONE" });
    expect(uncalibrated).not.toHaveProperty("augments");
    expect((await user.get(`submissions/${id}`)).images).toEqual([image, uncalibrated]);
  });

  test("cut at every stage and repeated leave exactly one identical image", async () => {
    const user = await as();
    const id = await newSubmission(user);
    const key = randomUUID();
    // Response encodes the form as fetch would, which gives the raw multipart bytes and the
    // content type with the matching boundary. The request can then be written by hand and cut at
    // any byte.
    const form = new Response(imageForm(jpeg));
    const body = Buffer.from(await form.arrayBuffer());
    // Every attempt carries the same idempotency key. The two line breaks at the end close the
    // headers, so head.length is the offset at which the body starts.
    const head = [
      `POST /submissions/${id}/images/L2/quadrant/A HTTP/1.1`,
      "host: 127.0.0.1",
      `authorization: ${user.headers.authorization}`,
      `idempotency-key: "${key}"`,
      `content-type: ${form.headers.get("content-type")}`,
      `content-length: ${body.length}\r\n\r\n`,
    ].join("\r\n");
    const request = Buffer.concat([Buffer.from(head), body]);
    // The offset just after the photo's last byte, found by searching the request for the photo.
    const photoEnd = request.indexOf(jpeg) + jpeg.length;

    // The cuts fall in the request line, after the headers, 60 bytes into the body, 500 bytes
    // before the photo ends, right at its end and 60 bytes after it. The last length sends the
    // full request, but its answer is not looked at, as if the client had lost it.
    for (const length of [
      20,
      head.length,
      head.length + 60,
      photoEnd - 500,
      photoEnd,
      photoEnd + 60,
      request.length,
    ]) {
      // Without resume() the unread answer could keep the socket from closing, and the wait for
      // "close" would hang.
      const socket = connect(api.port, "127.0.0.1").resume();
      await once(socket.end(request.subarray(0, length)), "close");
    }
    // Three complete repeats at once, all with the key of the cut attempts. They may arrive while
    // the server is still busy with one of those, and all must get the same image.
    const repeats = await Promise.all([1, 2, 3].map(() => user.upload(id, imageForm(jpeg), undefined, key)));
    expect(repeats.map(({ status }) => status)).toEqual([200, 200, 200]);
    expect(new Set(repeats.map((response) => response.body.imageId)).size).toBe(1);
    expect(await user.storedPhotos(id)).toEqual([jpeg]);
    // Polled because files left by the cut attempts may disappear only a little later.
    await expect.poll(() => readdir(join(api.filesDir, id))).toHaveLength(1);
  });

  test("a key is refused for another photo, finger or scale, and is free in another submission", async () => {
    const user = await as();
    const [id, otherId] = [await newSubmission(user), await newSubmission(user)];
    await user.upload(id, imageForm(jpeg), "L2", "key");
    // Each photo differs in one thing: the first in its colour, the second in the magnification
    // and the third in the image width.
    const others = [
      await photo(SCALE, "#fff"),
      await photo(SCALE.replace("212.4", "50")),
      await photo(SCALE.replace("1.85", "7.8")),
    ];
    for (const other of others)
      expect((await user.upload(id, imageForm(other), "L2", "key")).status).toBe(409);
    // The photo is unchanged here, and only the position differs from the first upload.
    expect((await user.upload(id, imageForm(jpeg), "L3", "key")).status).toBe(409);
    await user.upload(otherId, imageForm(jpeg), "L2", "key");
    // Each submission holds its first photo and nothing else, so the refused uploads replaced
    // nothing.
    expect([await user.storedPhotos(id), await user.storedPhotos(otherId)]).toEqual([[jpeg], [jpeg]]);
  });

  test("a photo that was measured before its upload is repeated stays one image, with the measurements", async () => {
    const user = await as();
    const id = await newSubmission(user);
    const first = await user.upload(id, imageForm(jpeg), "L2", "key");
    // Same picture and same scale; only the measurements are added to the comment. This is the one
    // difference under which a repeated key is accepted and not answered with 409.
    const measured = await photo(`${SCALE}\nMeasurements: [{"x1":1,"y1":2,"x2":30,"y2":40}];`);
    const second = await user.upload(id, imageForm(measured), "L2", "key");
    // The answer equals the first one, image id included, while the stored file now has the bytes
    // of the measured photo.
    expect([second.status, second.body]).toEqual([200, first.body]);
    expect(await user.storedPhotos(id)).toEqual([measured]);
    expect(await readdir(join(api.filesDir, id))).toHaveLength(1);
  });

  test("survive a kill right after the confirmation", async () => {
    const user = await as();
    const id = await newSubmission(user);
    expect((await user.upload(id, imageForm(jpeg))).status).toBe(200);
    // There is no pause between the confirmation and the restart, so the file and its record must
    // both be stored before the server answers 200.
    await api.restart();
    expect(await user.storedPhotos(id)).toEqual([jpeg]);
  });

  test("are not confirmed or listed when the file cannot be written", async () => {
    const user = await as();
    const id = await newSubmission(user);
    // A plain file now has the name that the submission's image folder would get, so the folder
    // cannot be created and the write fails.
    await writeFile(join(api.filesDir, id), "a file in place of the folder");
    expect((await user.upload(id, imageForm(jpeg), "L2", "key")).status).toBe(500);
    expect((await user.get(`submissions/${id}`)).images).toEqual([]);
    await rm(join(api.filesDir, id));
    // The same key succeeds once the obstacle is removed, so a failed attempt must not use up its
    // key.
    expect((await user.upload(id, imageForm(jpeg), "L2", "key")).status).toBe(200);
  });
});

test("malformed and oversized requests get clear errors, and the server stays up", async () => {
  const user = await as();
  const id = await newSubmission(user);
  const images = `submissions/${id}/images`;
  const invalid = [400, "INVALID_INPUT_DATA"];
  // The boundary is given by hand because the body is a string, for which the client would
  // otherwise send the JSON content type.
  const brokenForm = { "content-type": "multipart/form-data; boundary=x", "idempotency-key": '"k"' };
  // Each entry holds a response, then the expected status and error code; undefined means that the
  // answer has no error code. The JSON body passes 2 ** 20 bytes through its name alone.
  // Buffer.concat with a larger total length fills up with zeros, which makes the photo of 51 MiB.
  const cases = {
    notJson: [await user.send("POST", "submissions", "{"), ...invalid],
    noBody: [await user.send("POST", "submissions"), ...invalid],
    blankName: [await user.send("POST", "submissions", { name: " ", type: "DIAGNOSIS" }), ...invalid],
    nul: [await user.send("POST", "submissions", { name: "a\0", type: "DIAGNOSIS" }), ...invalid],
    hugeJson: [await user.send("POST", "submissions", { name: "x".repeat(2 ** 20) }), 413, undefined],
    badEscape: [await user.send("GET", "submissions/%E0%A4%A"), ...invalid],
    badLimit: [await user.send("GET", "submissions?limit=-1"), ...invalid],
    unknownRoute: [await user.send("GET", "nothing"), 404, undefined],
    noKey: [await user.send("POST", images, imageForm(jpeg)), ...invalid],
    noForm: [await user.upload(id, {}), ...invalid],
    brokenForm: [await user.send("POST", images, "--x\r\nrubbish", brokenForm), ...invalid],
    noImage: [await user.upload(id, new FormData()), 400, "IMAGE_MANDATORY"],
    notJpeg: [await user.upload(id, imageForm(Buffer.from("<html>"))), 415, "IMAGE_TYPE_UNSUPPORTED"],
    damaged: [await user.upload(id, imageForm(jpeg.subarray(0, 30))), 400, "IMAGE_INVALID"],
    tooLarge: [await user.upload(id, imageForm(Buffer.concat([jpeg], 51 * 2 ** 20))), 413, "IMAGE_TOO_LARGE"],
  } as const;
  // expect.soft carries on after a mismatch, so one run reports all failing cases by name.
  for (const [name, [{ status, body }, ...expected]] of Object.entries(cases))
    expect.soft([status, body.errorCode], name).toEqual(expected);
  // The same padding at 8 MiB is accepted, so zeros after the photo are not what was refused
  // above. The count of 1 shows that none of the failed uploads left an image.
  expect((await user.upload(id, imageForm(Buffer.concat([jpeg], 8 * 2 ** 20)))).status).toBe(200);
  expect((await user.get(`submissions/${id}`)).imageCount).toBe(1);
});

test("recovers when the database drops its connections", async () => {
  const user = await as();
  const id = await newSubmission(user);
  // Ends all other connections to the database but spares its own, since the statement could not
  // return otherwise.
  await api.sql(
    "SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = 'postgres' AND pid <> pg_backend_pid()",
  );
  // Polled because requests may fail until the server has new connections. What counts is that it
  // recovers without a restart.
  await expect.poll(async () => (await user.send("GET", `submissions/${id}`)).status).toBe(200);
});
