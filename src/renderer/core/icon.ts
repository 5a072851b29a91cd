const SVG = "http://www.w3.org/2000/svg";

/** Creates an icon from a reference such as "#icon-play". The build bundles every icon that is referenced. */
export function icon(reference: `#icon-${string}`, size: "small" | "" | "large" = "small"): SVGSVGElement {
  const svg = document.createElementNS(SVG, "svg");
  svg.setAttribute("class", `icon ${size}`);
  const use = document.createElementNS(SVG, "use");
  use.setAttribute("href", reference);
  svg.append(use);
  return svg;
}
