const SVG = "http://www.w3.org/2000/svg";

/** An icon by its reference, such as "#icon-play"; the build collects the drawings that are referred to. */
export function icon(reference: `#icon-${string}`, size: "small" | "" | "large" = "small"): SVGSVGElement {
  const svg = document.createElementNS(SVG, "svg");
  svg.setAttribute("class", `icon ${size}`);
  const use = document.createElementNS(SVG, "use");
  use.setAttribute("href", reference);
  svg.append(use);
  return svg;
}
