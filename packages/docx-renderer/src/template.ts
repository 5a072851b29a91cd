/*
 * Assembles a Word document in memory from three XML parts and returns it as a ZIP file. A reader
 * finds the document through the relationships part and its type through the content types, so the
 * path word/document.xml must be the same in both constants and in the ZIP entry.
 */
import JSZip from "jszip";

const XML_DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const SCHEMAS = "http://schemas.openxmlformats.org";

const CONTENT_TYPES = `<Types xmlns="${SCHEMAS}/package/2006/content-types">
  <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
  <Default Extension="xml" ContentType="application/xml"/>
  <Override PartName="/word/document.xml"
    ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/>
</Types>`;

const RELATIONSHIPS = `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">
  <Relationship Id="rId1" Type="${SCHEMAS}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/>
</Relationships>`;

/** A4 with margins of 2 cm, in twentieths of a point. */
const A4_SECTION =
  '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>' +
  '<w:pgMar w:top="1134" w:right="1134" w:bottom="1134" w:left="1134" w:header="567" w:footer="567" w:gutter="0"/>' +
  "</w:sectPr>";

/** Wraps WordprocessingML paragraphs and tables in a DOCX file. */
export function buildDocx(bodyXml: string): Promise<Buffer> {
  // The body is inserted unescaped: callers pass well-formed XML and may use the prefixes w, r and
  // wp. The section properties must be the last element of the body.
  const document = `<w:document xmlns:w="${SCHEMAS}/wordprocessingml/2006/main"
    xmlns:r="${SCHEMAS}/officeDocument/2006/relationships"
    xmlns:wp="${SCHEMAS}/drawingml/2006/wordprocessingDrawing"><w:body>${bodyXml}${A4_SECTION}</w:body></w:document>`;
  // Without `createFolders: false`, JSZip would add entries for the folders too.
  return new JSZip()
    .file("[Content_Types].xml", XML_DECLARATION + CONTENT_TYPES)
    .file("_rels/.rels", XML_DECLARATION + RELATIONSHIPS, { createFolders: false })
    .file("word/document.xml", XML_DECLARATION + document, { createFolders: false })
    .generateAsync({ type: "nodebuffer", compression: "DEFLATE" });
}
