import { seededRandom } from "./random.ts";

export interface Point {
  x: number;
  y: number;
}

export interface Nailfold {
  width: number;
  height: number;
  /** Packed red, green, blue. */
  rgb: Uint8Array;
  /** The centre lines of the sharp capillaries, from the thin limb over the apex into the wide one. */
  vessels: { path: Point[]; radius: number }[];
}

interface Loop {
  apex: Point;
  length: number;
  gap: number;
  radius: number;
  lean: number;
  bend: number;
  depth: number;
}

const SKIN = [216, 163, 134] as const;
const FOLD = [219, 189, 163] as const;
/** What blood leaves of each colour where it is densest. */
const BLOOD = [0.74, 0.27, 0.29] as const;

/** Draws the skin over the nail: the edge of the cuticle, rows of hairpin capillaries and the deeper plexus. */
export function drawNailfold(width: number, height: number, seed: number): Nailfold {
  const random = seededRandom(seed);
  // Everything is measured in parts of the height, so that any size shows the same scale.
  const aspect = width / height;
  // Density from 0 to 255.
  const blood = new Uint8Array(width * height);
  const vessels: Nailfold["vessels"] = [];

  drawPlexus(blood, width, height, random);
  for (const loop of loops(aspect, random)) {
    const path = hairpin(loop, height);
    const radius = loop.radius * height;
    strokeVessel(blood, width, height, path, radius, loop.depth);
    if (loop.depth > 0.55) vessels.push({ path, radius });
  }

  const mottle = smoothNoise(width, height, height / 9, random);
  const grain = smoothNoise(width, height, height / 70, random);
  const fibres = smoothNoise(width, height, height / 28, random, height / 260);
  const edge = Float32Array.from({ length: width }, (_, x) => cuticleEdge(x / height) * height);
  const rgb = new Uint8Array(width * height * 3);
  for (let y = 0; y < height; y++) {
    const row = {
      blood: blood.subarray(y * width, (y + 1) * width),
      mottle: mottle(y),
      grain: grain(y),
      fibres: fibres(y),
    };
    shadeRow(rgb.subarray(y * width * 3), y, height, edge, row);
  }
  for (let spot = 0; spot < 9 * aspect; spot++) {
    addGlint(rgb, width, height, random() * width, (0.18 + random() * 0.6) * height, height * 0.0022);
  }
  return { width, height, rgb, vessels };
}

/** Colours one row of pixels. `edge` holds the y of the cuticle's edge for each column. */
function shadeRow(
  rgb: Uint8Array,
  y: number,
  height: number,
  edge: Float32Array,
  {
    blood,
    mottle,
    grain,
    fibres,
  }: { blood: Uint8Array } & Record<"mottle" | "grain" | "fibres", Float32Array>,
) {
  const width = edge.length;
  const [perWidth, perHeight] = [1 / width, 1 / height];
  const down = y / height - 0.5;
  for (let x = 0, at = 0; x < width; x++, at += 3) {
    const side = x * perWidth - 0.5;
    // The light falls off towards the corners.
    const light = 1.035 - 0.22 * (side * side + down * down);
    const below = (y - edge[x]!) * perHeight;
    const tone = (mottle[x]! - 0.5) * 0.1 + (grain[x]! - 0.5) * 0.035;
    const skin = clamp01(below * 160 + 0.5);
    // The free edge of the cuticle catches the light and throws a thin shadow on the fold.
    const rim =
      Math.abs(below) < 0.02 ? 0.1 * bell(below, 0.006, 0.0045) - 0.13 * bell(below, -0.004, 0.003) : 0;
    const shade = light * (1 + tone + rim + (1 - skin) * (fibres[x]! - 0.5) * 0.07);
    const flushed = shade * (1 - (mottle[x]! - 0.5) * 0.05 * skin);
    const density = skin * blood[x]! * (1 / 255);
    rgb[at] = channel(0, skin, density, shade);
    rgb[at + 1] = channel(1, skin, density, flushed);
    rgb[at + 2] = channel(2, skin, density, flushed);
  }
}

function channel(c: 0 | 1 | 2, skin: number, density: number, shade: number): number {
  const value = (FOLD[c] + (SKIN[c] - FOLD[c]) * skin) * shade * (1 - density * (1 - BLOOD[c]));
  return value < 255 ? value | 0 : 255;
}

function cuticleEdge(x: number): number {
  return 0.105 + 0.018 * Math.sin(x * 3.1 + 4.2) + 0.007 * Math.sin(x * 9.7) + 0.003 * Math.sin(x * 23 + 1);
}

/** Rows of loops: the first is long and sharp, those behind it lie deeper and show less. */
function loops(aspect: number, random: () => number): Loop[] {
  const rows = [
    { y: 0.235, spacing: 0.1, length: 0.3, radius: 0.0072, depth: 0.92 },
    { y: 0.53, spacing: 0.125, length: 0.15, radius: 0.0056, depth: 0.66 },
    { y: 0.735, spacing: 0.12, length: 0.11, radius: 0.0046, depth: 0.48 },
    { y: 0.92, spacing: 0.11, length: 0.1, radius: 0.004, depth: 0.34 },
  ];
  return rows.flatMap((row) => {
    const found: Loop[] = [];
    for (let x = -row.spacing * random(); x < aspect + 0.05; x += row.spacing * (0.72 + random() * 0.6)) {
      const size = 0.85 + random() * 0.35;
      found.push({
        apex: { x, y: row.y + (random() - 0.5) * 0.085 },
        length: row.length * (0.75 + random() * 0.55),
        gap: row.radius * (2.9 + random() * 1.9),
        radius: row.radius * size,
        lean: (random() - 0.5) * 0.3,
        bend: (random() - 0.5) * 0.05,
        depth: row.depth * (0.82 + random() * 0.22),
      });
    }
    return found;
  });
}

/** Up the thin limb, round the apex and down the wide one. */
function hairpin(loop: Loop, height: number): Point[] {
  const half = loop.gap / 2;
  const path: Point[] = [];
  const limb = (t: number, side: number): Point => ({
    x:
      loop.apex.x +
      side * half * (1 + 0.5 * t * t) +
      loop.lean * t * loop.length +
      loop.bend * Math.sin(t * 4.2) * t,
    y: loop.apex.y + half + t * loop.length * (side < 0 ? 0.94 : 1),
  });
  const steps = Math.ceil(loop.length * height * 0.6);
  for (let step = steps; step > 0; step--) path.push(limb(step / steps, -1));
  const turn = Math.max(8, Math.ceil(half * height * 3));
  for (let step = 0; step <= turn; step++) {
    const angle = Math.PI * (1 + step / turn);
    path.push({
      x: loop.apex.x + half * Math.cos(angle),
      y: loop.apex.y + half + half * Math.sin(angle),
    });
  }
  for (let step = 1; step <= steps; step++) path.push(limb(step / steps, 1));
  return path.map(({ x, y }) => ({ x: x * height, y: y * height }));
}

function strokeVessel(
  blood: Uint8Array,
  width: number,
  height: number,
  path: Point[],
  radius: number,
  depth: number,
) {
  path.forEach((point, index) => {
    const along = index / (path.length - 1);
    // The limb that leaves the apex is wider; both sink out of focus at their roots.
    const widen = 0.62 + 0.5 * smoothStep(0.4, 0.6, along);
    const root = Math.abs(along - 0.5) * 2;
    const density = depth * (1 - smoothStep(0.5, 1, root)) * (0.82 + 0.18 * smoothStep(0.2, 0, root));
    const soft = Math.max(1.2, radius * (0.45 + root * 0.7));
    stamp(blood, width, height, point, radius * widen, soft, density);
  });
}

/** One round mark, a little denser at the wall than in the middle; the densest mark on a pixel stays. */
function stamp(
  blood: Uint8Array,
  width: number,
  height: number,
  at: Point,
  radius: number,
  soft: number,
  density: number,
) {
  const reach = radius + soft;
  const bottom = Math.min(height - 1, Math.floor(at.y + reach));
  const right = Math.min(width - 1, Math.floor(at.x + reach));
  const left = Math.max(0, Math.ceil(at.x - reach));
  const peak = density * 255;
  const perFade = 1 / (soft * 1.6);
  for (let y = Math.max(0, Math.ceil(at.y - reach)); y <= bottom; y++) {
    const dy = y - at.y;
    for (let x = left, i = y * width + left; x <= right; x++, i++) {
      const squared = (x - at.x) * (x - at.x) + dy * dy;
      if (squared >= reach * reach) continue;
      const value = (peak * ease(clamp01((reach - Math.sqrt(squared)) * perFade)) + 0.5) | 0;
      if (value > blood[i]!) blood[i] = value;
    }
  }
}

/** The veins under the loops: wide, faint and blurred. */
function drawPlexus(blood: Uint8Array, width: number, height: number, random: () => number) {
  for (let vein = 0; vein < 7; vein++) {
    const level = 0.62 + vein * 0.052 + (random() - 0.5) * 0.04;
    const slope = (random() - 0.5) * 0.09;
    const phase = random() * 6;
    const radius = (0.006 + random() * 0.009) * height;
    const density = 0.13 + random() * 0.16;
    const start = (random() * 0.7 - 0.25) * width;
    const end = start + (0.45 + random() * 0.6) * width;
    for (let x = start; x < end; x += radius / 2) {
      const t = (x - start) / (end - start);
      const y = (level + slope * (x / height) + 0.016 * Math.sin((x / height) * 4 + phase)) * height;
      const fade = smoothStep(0, 0.25, t) * (1 - smoothStep(0.75, 1, t));
      stamp(blood, width, height, { x, y }, radius * 0.4, radius * 2.2, density * fade);
    }
  }
}

function addGlint(rgb: Uint8Array, width: number, height: number, cx: number, cy: number, radius: number) {
  const reach = Math.ceil(radius * 2);
  for (let dy = -reach; dy <= reach; dy++) {
    for (let dx = -reach; dx <= reach; dx++) {
      const x = Math.round(cx) + dx;
      const y = Math.round(cy) + dy;
      if (x < 0 || y < 0 || x >= width || y >= height) continue;
      const strength = 0.85 * Math.exp(-(dx * dx + dy * dy) / (radius * radius));
      const i = (y * width + x) * 3;
      for (let c = 0; c < 3; c++) rgb[i + c] = rgb[i + c]! + (250 - rgb[i + c]!) * strength;
    }
  }
}

/**
 * Noise from 0 to 1 that varies over `cell` pixels across and `cellDown` pixels down. Returns a function
 * that computes row `y`; each call overwrites the previous row.
 */
function smoothNoise(
  width: number,
  height: number,
  cell: number,
  random: () => number,
  cellDown = cell,
): (y: number) => Float32Array {
  const columns = Math.ceil(width / cell) + 2;
  const rows = Math.ceil(height / cellDown) + 2;
  const grid = Float32Array.from({ length: columns * rows }, random);
  const columnOf = Int32Array.from({ length: width }, (_, x) => x / cell);
  const across = Float32Array.from(columnOf, (column, x) => ease(x / cell - column));
  const line = new Float32Array(columns);
  const noise = new Float32Array(width);
  return (y) => {
    const row = Math.floor(y / cellDown);
    const down = ease(y / cellDown - row);
    for (let column = 0; column < columns; column++) {
      const above = grid[row * columns + column]!;
      line[column] = above + (grid[(row + 1) * columns + column]! - above) * down;
    }
    for (let x = 0; x < width; x++) {
      const column = columnOf[x]!;
      const left = line[column]!;
      noise[x] = left + (line[column + 1]! - left) * across[x]!;
    }
    return noise;
  };
}

function ease(t: number): number {
  return t * t * (3 - 2 * t);
}

function clamp01(value: number): number {
  return value < 0 ? 0 : Math.min(value, 1);
}

function smoothStep(from: number, to: number, value: number): number {
  return ease(clamp01((value - from) / (to - from)));
}

function bell(value: number, centre: number, width: number): number {
  const t = (value - centre) / width;
  return Math.exp(-t * t);
}
