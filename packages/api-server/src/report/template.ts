// The report's layout as WordprocessingML, with the renderer's {tags}. Widths are in twentieths of a point.
import { buildDocx } from "@vistrel/docx-renderer/template";

/** In pixels at 96 dpi: two photos fit side by side on A4, and three rows on a page. */
export const PHOTO_BOX = { maxWidth: 305, maxHeight: 229 };

interface Style {
  points?: number;
  bold?: boolean;
  grey?: boolean;
  spaceAfter?: number;
}

const paragraph = (text: string, { points = 10, bold = false, grey = false, spaceAfter = 40 }: Style = {}) =>
  `<w:p><w:pPr><w:spacing w:after="${spaceAfter}"/></w:pPr><w:r><w:rPr>` +
  `<w:rFonts w:ascii="Arial" w:hAnsi="Arial" w:cs="Arial"/><w:b w:val="${bold}"/>` +
  `<w:color w:val="${grey ? "595959" : "000000"}"/><w:sz w:val="${points * 2}"/>` +
  `</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r></w:p>`;

const WIDTH = 9638;

const cell = (width: number, content: string, span = 1) =>
  `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/><w:gridSpan w:val="${span}"/></w:tcPr>${content}</w:tc>`;

/** A table of one row, which a loop from its first to its last cell repeats. The header tops every page. */
function table(cells: [width: number, content: string][], header?: string): string {
  const grid = cells.map(([width]) => `<w:gridCol w:w="${width}"/>`).join("");
  const row = cells.map(([width, content]) => cell(width, content)).join("");
  const headerRow = header
    ? `<w:tr><w:trPr><w:tblHeader/></w:trPr>${cell(WIDTH, header, cells.length)}</w:tr>`
    : "";
  return (
    `<w:tbl><w:tblPr><w:tblW w:w="${WIDTH}" w:type="dxa"/><w:tblLayout w:type="fixed"/>` +
    '<w:tblCellMar><w:left w:w="0" w:type="dxa"/><w:right w:w="108" w:type="dxa"/></w:tblCellMar></w:tblPr>' +
    `<w:tblGrid>${grid}</w:tblGrid>${headerRow}<w:tr><w:trPr><w:cantSplit/></w:trPr>${row}</w:tr></w:tbl>`
  );
}

const photoCell = (side: string, before: string, after: string) =>
  paragraph(`${before}{${side}Photo}`) +
  paragraph(`{${side}Position}`, { points: 9, bold: true, spaceAfter: 0 }) +
  paragraph(`{${side}Scale}${after}`, { points: 9, grey: true, spaceAfter: 180 });

const FACTS = table([
  [1900, paragraph("{#facts}{label}", { grey: true })],
  [7738, paragraph("{value}{/facts}")],
]);

const PHOTOS = table(
  [
    [WIDTH / 2, photoCell("left", "{#rows}", "")],
    [WIDTH / 2, photoCell("right", "", "{/rows}")],
  ],
  paragraph("{pageHeader}", { points: 9, grey: true, spaceAfter: 120 }),
);

export const buildTemplate = () =>
  buildDocx(
    [
      paragraph("{title}", { points: 11, grey: true }),
      paragraph("{name}", { points: 18, bold: true, spaceAfter: 200 }),
      FACTS,
      paragraph(""),
      PHOTOS,
      paragraph(""),
    ].join(""),
  );
