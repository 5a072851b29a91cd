import type { FastifyPluginAsyncTypebox } from "@fastify/type-provider-typebox";
import { Type } from "typebox";
import type { Access } from "../auth/access.ts";

declare module "fastify" {
  interface FastifyRequest {
    /** Set before every route that requires a session. */
    access: Access;
  }
}

/** A group of routes and the services that it needs. */
export type Routes<Services extends object> = FastifyPluginAsyncTypebox<Services>;

export const Id = Type.String({ minLength: 1, maxLength: 100 });
/** Absent, null and "" all mean none. */
export const OptionalId = Type.Optional(Type.Union([Type.Null(), Id]));
export const Name = Type.String({ maxLength: 500, pattern: "\\S" });
export const Description = Type.Optional(Type.String({ maxLength: 20_000 }));
/** A constant such as "DIAGNOSIS" or "L2". */
export const Code = Type.String({ pattern: "^[A-Z][A-Z0-9_]{0,39}$" });
