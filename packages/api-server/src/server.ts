/*
 * Assembles the HTTP server from its configuration and runs it until the returned function is
 * called. Startup goes in order: migrate the database, build the image services, set up one of two
 * sign-in methods, register the routes, then listen. Routes that need a session live in a nested
 * plugin whose hook sets request.access; sign-in and download routes are registered outside it.
 */
import Fastify, { type FastifyInstance, type FastifyPluginAsync, LogController } from "fastify";
import { resolveAccess } from "./auth/access.ts";
import { type Authenticator, requireEnabledUser } from "./auth/authenticator.ts";
import { identityProviderAuthenticator } from "./auth/identity-provider.ts";
import { LocalSessions } from "./auth/local-sessions.ts";
import type { Config } from "./config.ts";
import { Database } from "./database.ts";
import { notFound, sendError } from "./errors.ts";
import { DownloadLinks } from "./images/download-links.ts";
import { ImageFiles } from "./images/image-files.ts";
import { ImageStore } from "./images/image-store.ts";
import { accountRoutes } from "./routes/account.ts";
import { downloadRoutes, imageRoutes } from "./routes/images.ts";
import { localSignInRoutes } from "./routes/local-sign-in.ts";
import { patientRoutes } from "./routes/patients.ts";
import { projectRoutes } from "./routes/projects.ts";
import { reportRoutes } from "./routes/report.ts";
import { submissionRoutes } from "./routes/submissions.ts";

/** How long running requests may take to finish when the server stops. */
const STOP_GRACE_MS = 4000;

/**
 * Holds the settings that apply to the whole server, routes with and without a session alike.
 */
function createApp(): FastifyInstance {
  const app = Fastify({
    logger: true,
    // URLs hold patient ids and download tokens.
    logController: new LogController({ disableRequestLogging: true }),
    requestTimeout: 10 * 60_000,
    frameworkErrors: sendError,
    // TypeBox builds only valid schemas. Checking and optimizing them would delay every start of local mode.
    ajv: { customOptions: { meta: false, validateSchema: false, code: { optimize: false } } },
  });
  app.setErrorHandler(sendError);
  // Rejecting passes the error to the error handler, so an unknown route is answered in the same
  // form as other errors.
  app.setNotFoundHandler(() => Promise.reject(notFound("Route")));
  app.addHook("onRequest", async (_request, reply) => {
    void reply.headers({ "cache-control": "no-store", "x-content-type-options": "nosniff" });
  });

  // Clients mark requests without a body as JSON too, which the default parser rejects.
  const parseJson = app.getDefaultJsonParser("error", "error");
  // An empty body is passed on as undefined; anything else goes to the default parser, set to
  // refuse prototype keys.
  app.addContentTypeParser<string>("application/json", { parseAs: "string" }, (request, body, done) =>
    body === "" ? done(null) : parseJson(request, body, done),
  );
  return app;
}

/**
 * Chooses how requests are identified. Local mode also adds its sign-in routes to the outer app,
 * since a user must reach them before having a session. Missing settings stop the start with an
 * error.
 */
async function setUpSignIn(app: FastifyInstance, db: Database, config: Config): Promise<Authenticator> {
  if (config.localMode) {
    const { setupSecret } = config;
    if (!setupSecret) throw new Error("Invalid configuration: local mode requires setupSecret");
    const sessions = await LocalSessions.open(db);
    await app.register(localSignInRoutes, { db, sessions, setupSecret });
    return sessions;
  }
  if (!config.identityProvider) throw new Error("Invalid configuration: a cloud requires identityProvider");
  return identityProviderAuthenticator(db, config.identityProvider);
}

/** Migrates the database and starts listening. Resolves to the function that stops the server. */
export async function startServer(config: Config, migrationsFolder: string): Promise<() => Promise<void>> {
  const app = createApp();
  const db = new Database(config.databaseJdbcUrl, ({ message }) =>
    app.log.warn(`Database connection lost: ${message}`),
  );
  // Has to finish before sign-in is set up, which already works with the database.
  await db.migrate(migrationsFolder);

  const storage = config.objectStorageConfig;
  const links = new DownloadLinks(
    storage.otherFilesPresignedDownloadBaseURI,
    storage.otherFilesPresignedDownloadBaseURISecret,
  );
  const images = new ImageStore(db, new ImageFiles(config.filesPath));
  const authenticator = await setUpSignIn(app, db, config);

  await app.register(downloadRoutes, { images, links });
  // Fastify limits hooks to the plugin that adds them and its children. Adding this hook to the
  // outer app would make login and signed downloads require a session.
  const signedInRoutes: FastifyPluginAsync = async (signedIn) => {
    signedIn.decorateRequest("access");
    // Runs before the body is parsed. If identifying the user or resolving access throws, the
    // route handler does not run, so handlers can rely on request.access being set.
    signedIn.addHook("onRequest", async (request) => {
      const user = requireEnabledUser(await authenticator.identify(request));
      request.access = await resolveAccess(db, user, request.headers["x-orbl-organization"]?.toString());
    });
    await signedIn.register(accountRoutes, { db });
    await signedIn.register(patientRoutes, { db });
    await signedIn.register(projectRoutes, { db });
    await signedIn.register(submissionRoutes, { db, images });
    await signedIn.register(imageRoutes, { db, images, links });
    await signedIn.register(reportRoutes, {
      db,
      images,
      links,
      rendererUrl: config.docxTemplateRenderingServiceURI,
    });
  };
  await app.register(signedInRoutes);

  // Comes last, so no request arrives before the routes are in place.
  await app.listen({ host: config.bindAddress, port: config.port });
  return async () => {
    // Connections still open after 4000 ms are cut, which lets a hanging close finish. Through
    // unref the timer does not itself keep the process alive.
    setTimeout(() => app.server.closeAllConnections(), STOP_GRACE_MS).unref();
    await app.close();
    // Closed after the app, because requests that are still finishing may need the database.
    await db.close();
  };
}
