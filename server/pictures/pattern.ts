/*
 * Draws a grid of five by five squares as SVG text, in a random hue.
 */
import { randomInt } from 'node:crypto';

const ROWS = [0, 1, 2, 3, 4];

/** A mirrored pattern in one colour, different each time. */
export function drawRandomPattern(): string {
  const hue = randomInt(360);
  const isOn = ROWS.map(() => [0, 1, 2].map(() => randomInt(2) === 1));
  // Three random cells make a row of five: x = 3 reads cell 1 and x = 4 reads cell 0, which
  // mirrors the left side.
  const squares = ROWS.flatMap((y) =>
    ROWS.filter((x) => isOn[y][Math.min(x, 4 - x)]).map((x) => `M${x} ${y}h1v1h-1z`),
  );
  return (
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="-2 -2 9 9" shape-rendering="crispEdges">' +
    `<path fill="hsl(${hue} 40% 88%)" d="M-2-2h9v9h-9z"/><path fill="hsl(${hue} 45% 40%)" d="${squares.join('')}"/></svg>`
  );
}
