/*
 * Draws the demo's looping GIFs from formulas. A motif tells whether a point is inked at a moment
 * of the loop, `draw` samples it into frames of palette indices, and `encodeGif` packs these with
 * the tints of one ink. Eight motifs in seven inks give 56 pictures. Nothing is drawn at import:
 * the first call of `content` does it, and the frames are then shared by all inks of that motif.
 */
import { type Colour, encodeGif } from './gif-encoder';

/** Whether a point is inked. `x` and `y` run from -1 to 1 over the picture's height, `turn` once around the circle. */
type Motif = (x: number, y: number, turn: number) => boolean;

const { abs, atan2, cos, hypot, sin, PI } = Math;

function heart(x: number, y: number): boolean {
  return (x * x + y * y - 1) ** 3 - x * x * y ** 3 < 0;
}

/**
 * `y` grows downwards, which is why the heart flips it. Each motif must look the same at turn 0
 * and 2π, or the loop would jump. Half turns manage this too: the ball's sine goes 0, 1, 0, and
 * the turbine's even power repeats every π, which also gives it three blades.
 */
const MOTIFS: Record<string, Motif> = {
  'beating-heart': (x, y, turn) => heart(x * (2 + sin(turn) / 4), 0.15 - y * (2 + sin(turn) / 4)),
  'bouncing-ball': (x, y, turn) =>
    hypot(x, y - 0.45 + 0.9 * sin(turn / 2)) < 0.3 || (y > 0.75 && abs(x) < 0.7),
  'winking-smile': (x, y, turn) => {
    // The right eye winks in frames 9 to 11, where `turn` is 4.71 or more; a factor of 4 flattens
    // it to a quarter of its height.
    const isEye = hypot(x + 0.27, y + 0.2) < 0.1 || hypot(x - 0.27, (y + 0.2) * (turn > 4.5 ? 4 : 1)) < 0.1;
    const isMouth = y > 0.15 && abs(hypot(x, y) - 0.42) < 0.05;
    return hypot(x, y) < 0.75 && !isEye && !isMouth;
  },
  'shining-sun': (x, y, turn) =>
    hypot(x, y) < 0.38 || (abs(hypot(x, y) - 0.64) < 0.14 && sin(10 * atan2(y, x) - turn) > 0.4),
  'wind-turbine': (x, y, turn) =>
    (abs(x) < 0.035 && y > -0.15) ||
    hypot(x, y + 0.15) < 0.08 + 0.62 * cos(1.5 * atan2(y + 0.15, x) - turn / 2) ** 40,
  'rolling-waves': (x, y, turn) =>
    y > 0.15 * sin(4 * x + turn) && sin(10 * y - 1.5 * sin(4 * x + turn)) > -0.4,
  'ticking-clock': (x, y, turn) => {
    // Turns the point into the moving hand's own axes: the hand points up at turn 0 and goes
    // clockwise.
    const [along, across] = [x * sin(turn) - y * cos(turn), x * cos(turn) + y * sin(turn)];
    const isHand =
      (abs(across) < 0.04 && along > 0 && along < 0.55) || (abs(y) < 0.05 && x > -0.05 && x < 0.35);
    return isHand || abs(hypot(x, y) - 0.72) < 0.05;
  },
  'hot-coffee': (x, y, turn) => {
    const isCup = y > 0 && x ** 4 + (y * 0.65) ** 4 < 0.045;
    const isSteam = y < -0.1 && y > -0.7 && abs(abs(x + 0.06 * sin(10 * y + turn)) - 0.16) < 0.035;
    return isCup || isSteam || (x > 0.4 && abs(hypot(x - 0.47, y - 0.28) - 0.17) < 0.04);
  },
};

const INKS: Record<string, Colour> = {
  red: [200, 45, 70],
  blue: [45, 100, 175],
  green: [44, 125, 90],
  orange: [220, 120, 30],
  purple: [115, 80, 170],
  teal: [30, 125, 140],
  grey: [70, 78, 98],
};

const FRAMES = 12;
const WIDTH = 260;
const HEIGHTS = [200, 150, 240];

export interface DemoGif {
  slug: string;
  width: number;
  height: number;
  content(): Buffer;
}

/** Drawing takes a while, so it waits for the first request and is done once. */
function once<T>(make: () => T): () => T {
  let made: T | undefined;
  // A result of null or undefined would be made again on each call.
  return () => (made ??= make());
}

const drawings = Object.entries(MOTIFS).map(([name, motif], index) => {
  const height = HEIGHTS[index % HEIGHTS.length];
  return { name, height, frames: once(() => draw(motif, height)) };
});

/** Every motif in every ink: more than one page of results. */
export const demoGifs: DemoGif[] = Object.keys(INKS).flatMap((_, round, colours) =>
  drawings.map(({ name, height, frames }, index) => {
    // Shifts the inks by one each round, so neighbours differ: red heart, blue ball, then in the
    // next round blue heart, green ball.
    const colour = colours[(round + index) % colours.length];
    const ink = INKS[colour];
    // The index is the number of inked samples, 0 to 2. The fourth entry is unused but the format
    // needs it.
    const palette = [tint(ink, 0.14), tint(ink, 0.57), ink, ink] as const;
    const content = once(() => encodeGif({ width: WIDTH, height, palette, frames: frames(), delay: 8 }));
    return { slug: `${colour}-${name}`, width: WIDTH, height, content };
  }),
);

function tint([red, green, blue]: Colour, share: number): Colour {
  const lighten = (value: number) => Math.round(255 - (255 - value) * share);
  return [lighten(red), lighten(green), lighten(blue)];
}

/** Two samples a pixel smooth the edges. */
function draw(motif: Motif, height: number): Uint8Array[] {
  return Array.from({ length: FRAMES }, (_, frame) => {
    // Stops at 11/12 of the circle, as a full turn would repeat frame 0.
    const turn = (2 * PI * frame) / FRAMES;
    const sample = (column: number, row: number) =>
      +motif((2 * column - WIDTH) / height, (2 * row) / height - 1, turn);
    return new Uint8Array(WIDTH * height).map((_, pixel) => {
      const column = pixel % WIDTH;
      const row = Math.floor(pixel / WIDTH);
      return sample(column + 0.25, row + 0.25) + sample(column + 0.75, row + 0.75);
    });
  });
}
