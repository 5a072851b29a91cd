import { Type } from "typebox";
import { Value } from "typebox/value";

const Required = Type.String({ minLength: 1 });

const Config = Type.Object({
  port: Type.Integer({ minimum: 1, maximum: 65535 }),
  bindAddress: Required,
  /** jdbc:postgresql://HOST:PORT/DATABASE?user=…&password=… */
  databaseJdbcUrl: Required,
  filesPath: Required,
  docxTemplateRenderingServiceURI: Type.Optional(Type.String()),
  objectStorageConfig: Type.Object({
    otherFilesPresignedDownloadBaseURI: Required,
    otherFilesPresignedDownloadBaseURISecret: Type.String({ minLength: 32 }),
  }),
  /** In local mode users sign in with a password; otherwise `identityProvider` is required. */
  localMode: Type.Boolean(),
  /** Required in local mode: whoever knows it may create the first user. */
  setupSecret: Type.Optional(Type.String({ minLength: 32 })),
  identityProvider: Type.Optional(Type.Object({ issuer: Required, audience: Required, jwksUri: Required })),
});

export type Config = Type.Static<typeof Config>;

/** Parses the configuration line. Errors never quote it, because it holds secrets. */
export function parseConfig(line: string): Config {
  let config: unknown;
  try {
    config = JSON.parse(line);
  } catch {
    throw new Error("The first line of standard input is not a JSON configuration");
  }
  if (Value.Check(Config, config)) return config;
  const problems = Value.Errors(Config, config).map((error) =>
    `${error.instancePath} ${error.message}`.trim(),
  );
  throw new Error(`Invalid configuration: ${problems.join("; ")}`);
}
