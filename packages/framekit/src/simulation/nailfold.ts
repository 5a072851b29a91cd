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
  const blood = new Float32Array(width * height);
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
  for (let y = 0, i = 0; y < height; y++) {
    const down = y / height;
    for (let x = 0; x < width; x++, i++) {
      const side = x / width - 0.5;
      // The light falls off towards the corners.
      const light = 1.035 - 0.22 * (side * side + (down - 0.5) * (down - 0.5));
      const below = (y - edge[x]!) / height;
      const tone = (mottle[i]! - 0.5) * 0.1 + (grain[i]! - 0.5) * 0.035;
      const skin = clamp01(below * 160 + 0.5);
      // The free edge of the cuticle catches the light and throws a thin shadow on the fold.
      const rim =
        Math.abs(below) < 0.02 ? 0.1 * bell(below, 0.006, 0.0045) - 0.13 * bell(below, -0.004, 0.003) : 0;
      const shade = light * (1 + tone + rim + (1 - skin) * (fibres[i]! - 0.5) * 0.07);
      const density = skin * blood[i]!;
      const flush = (mottle[i]! - 0.5) * 0.05 * skin;
      for (let c = 0; c < 3; c++) {
        const base = FOLD[c]! + (SKIN[c]! - FOLD[c]!) * skin;
        const tint = c === 0 ? 1 : 1 - flush;
        rgb[i * 3 + c] = Math.min(255, base * shade * tint * (1 - density * (1 - BLOOD[c]!)));
      }
    }
  }
  for (let spot = 0; spot < 9 * aspect; spot++) {
    addGlint(rgb, width, height, random() * width, (0.18 + random() * 0.6) * height, height * 0.0022);
  }
  return { width, height, rgb, vessels };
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
  blood: Float32Array,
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
  blood: Float32Array,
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
  for (let y = Math.max(0, Math.ceil(at.y - reach)); y <= bottom; y++) {
    for (let x = Math.max(0, Math.ceil(at.x - reach)); x <= right; x++) {
      const distance = Math.sqrt((x - at.x) ** 2 + (y - at.y) ** 2);
      if (distance >= reach) continue;
      const value = density * (1 - smoothStep(radius - soft * 0.6, reach, distance));
      const i = y * width + x;
      if (value > blood[i]!) blood[i] = value;
    }
  }
}

/** The veins under the loops: wide, faint and blurred. */
function drawPlexus(blood: Float32Array, width: number, height: number, random: () => number) {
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

/** Noise from 0 to 1 that varies over `cell` pixels across and `cellDown` pixels down. */
function smoothNoise(
  width: number,
  height: number,
  cell: number,
  random: () => number,
  cellDown = cell,
): Float32Array {
  const columns = Math.ceil(width / cell) + 2;
  const rows = Math.ceil(height / cellDown) + 2;
  const grid = Float32Array.from({ length: columns * rows }, random);
  const noise = new Float32Array(width * height);
  const line = new Float32Array(columns);
  for (let y = 0, i = 0; y < height; y++) {
    const row = Math.floor(y / cellDown);
    const down = ease(y / cellDown - row);
    for (let column = 0; column < columns; column++) {
      const above = grid[row * columns + column]!;
      line[column] = above + (grid[(row + 1) * columns + column]! - above) * down;
    }
    for (let x = 0; x < width; x++, i++) {
      const at = x / cell;
      const column = Math.floor(at);
      const left = line[column]!;
      noise[i] = left + (line[column + 1]! - left) * ease(at - column);
    }
  }
  return noise;
}

function ease(t: number): number {
  return t * t * (3 - 2 * t);
}

function clamp01(value: number): number {
  return Math.min(1, Math.max(0, value));
}

function smoothStep(from: number, to: number, value: number): number {
  return ease(clamp01((value - from) / (to - from)));
}

function bell(value: number, centre: number, width: number): number {
  const t = (value - centre) / width;
  return Math.exp(-t * t);
}
