/** Magnification and horizontal field of view in millimetres, in ascending magnification. */
// biome-ignore format: a table
const FOV_TABLE: readonly (readonly [magnification: number, millimeters: number])[] = [
  [20, 19.5], [30, 13], [40, 9.8], [50, 7.8], [60, 6.5],
  [70, 5.6], [80, 4.9], [90, 4.3], [100, 3.9], [110, 3.6],
  [130, 3], [140, 2.4], [150, 2.5], [160, 2.4], [170, 2.3],
  [180, 2.2],
  [193.16, 2.02], [195.75, 2], [198, 1.98], [198.67, 1.97], [199.41, 1.96],
  [200, 1.95], [201.2, 1.94], [202.12, 1.93], [203.22, 1.92], [204.23, 1.91],
  [205.29, 1.9], [206.37, 1.89], [207.47, 1.88], [208.59, 1.87], [209.7, 1.86],
  [210.83, 1.85], [211.99, 1.84], [213.13, 1.83], [214.3, 1.82], [215.49, 1.81],
  [216.66, 1.8], [217.88, 1.79], [219.1, 1.78], [220.34, 1.77], [221.57, 1.76],
  [222.85, 1.75], [224.12, 1.74], [225.42, 1.73], [226.78, 1.72], [228.73, 1.71],
  [400, 0.971], [410, 0.951], [420, 0.926], [430, 0.905], [440, 0.884],
  [450, 0.867], [460, 0.847], [470, 0.828],
];

/** Interpolates linearly and clamps to the table's ends. Returns -1 for an invalid magnification. */
export function fovxInMillimeters(magnification: number): number {
  if (!Number.isFinite(magnification) || magnification <= 0) return -1;
  const [from, fromFov] = FOV_TABLE.findLast(([row]) => row <= magnification) ?? FOV_TABLE[0]!;
  const [to, toFov] = FOV_TABLE.find(([row]) => row >= magnification) ?? FOV_TABLE.at(-1)!;
  return from === to ? fromFov : fromFov + ((toFov - fromFov) * (magnification - from)) / (to - from);
}
