// The real DOCX renderer behind its HTTP interface, without local mode's process around it.
import { createServer } from "node:http";
import { json } from "node:stream/consumers";
import { createRenderer } from "@vistrel/docx-renderer";
import { listen } from "../../../test/cloud/servers.ts";

export async function startRendererService() {
  // The prefix ends with a colon, which allows any port on this host; the test servers' ports are
  // not known in advance.
  const render = createRenderer({ allowedURIPrefixesToLoad: ["http://127.0.0.1:"] });
  const { port, stop } = await listen(
    createServer((request, response) => {
      void json(request)
        .then(render)
        .then((result) =>
          result.status === "OK"
            ? response.end(result.data)
            : response.writeHead(500).end(JSON.stringify(result)),
        );
    }),
  );
  return { url: `http://127.0.0.1:${port}`, stop };
}
