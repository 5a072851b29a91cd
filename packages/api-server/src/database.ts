import pg from "pg";
import Postgrator from "postgrator";

/** A statement or a fragment of one. Interpolated values become parameters; fragments are inlined. */
export class Sql {
  readonly #texts: readonly string[];
  readonly #values: unknown[];

  constructor(texts: readonly string[], values: unknown[]) {
    this.#texts = texts;
    this.#values = values;
  }

  /** Returns the SQL text and appends its parameters to the given list. */
  compile(parameters: unknown[]): string {
    return this.#texts.reduce((text, next, index) => {
      const value = this.#values[index - 1];
      return text + (value instanceof Sql ? value.compile(parameters) : `$${parameters.push(value)}`) + next;
    });
  }
}

export const sql = (texts: TemplateStringsArray, ...values: unknown[]) => new Sql(texts, values);

export class Database {
  readonly #pool: pg.Pool;

  constructor(jdbcUrl: string, onConnectionError: (error: Error) => void) {
    const connectionString = jdbcUrl.replace(/^jdbc:/, "");
    this.#pool = new pg.Pool({ connectionString, connectionTimeoutMillis: 10_000 });
    // Without a listener, an idle connection that breaks would end the process.
    this.#pool.on("error", onConnectionError);
  }

  async all<Row extends object>(statement: Sql): Promise<Row[]> {
    return run(this.#pool, statement);
  }

  async first<Row extends object>(statement: Sql): Promise<Row | undefined> {
    return (await this.all<Row>(statement))[0];
  }

  /** Runs the statements in one transaction and returns the rows of the last. */
  async atomically<Row extends object>(...statements: Sql[]): Promise<Row[]> {
    return this.#transaction(async (client) => {
      let rows: Row[] = [];
      for (const statement of statements) rows = await run(client, statement);
      return rows;
    });
  }

  /** Brings the schema up to date, completely or not at all. A restored backup may hold any version. */
  async migrate(folder: string): Promise<void> {
    await this.#transaction(async (client) => {
      const postgrator = new Postgrator({
        driver: "pg",
        migrationPattern: `${escapeGlob(folder)}/*.sql`,
        newline: "LF",
        execQuery: (query) => client.query(query),
      });
      const [stored, known] = [await postgrator.getDatabaseVersion(), await postgrator.getMaxVersion()];
      if (stored > known)
        throw new Error(`The database has schema version ${stored}; this server supports up to ${known}`);
      await postgrator.migrate();
    });
  }

  close(): Promise<void> {
    return this.#pool.end();
  }

  async #transaction<T>(work: (client: pg.PoolClient) => Promise<T>): Promise<T> {
    const client = await this.#pool.connect();
    // A broken connection also fails the running query, which reports it.
    client.on("error", () => {});
    try {
      await client.query("BEGIN");
      const result = await work(client);
      await client.query("COMMIT");
      return result;
    } finally {
      // Closing the connection rolls back whatever was not committed.
      client.release(true);
    }
  }
}

async function run<Row extends object>(client: pg.Pool | pg.PoolClient, statement: Sql): Promise<Row[]> {
  const parameters: unknown[] = [];
  return (await client.query<Row>(statement.compile(parameters), parameters)).rows;
}

const escapeGlob = (path: string) => path.replace(/[\\*?[\]{}()!]/g, "\\$&");
