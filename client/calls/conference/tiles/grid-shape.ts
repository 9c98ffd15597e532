type Row = [tiles: number, span: number];

/** For 1 to 20 participants: the rows, each with its number of tiles and the columns that one tile spans. */
// prettier-ignore
const participantGridAreas: Row[][] = [
  [[1, 1]],
  [[2, 1]],
  [[2, 2], [1, 2]],
  [[2, 1], [2, 1]],
  [[3, 2], [2, 3]],
  [[3, 1], [3, 1]],
  [[4, 3], [3, 4]],
  [[3, 2], [3, 2], [2, 2]],
  [[3, 1], [3, 1], [3, 1]],
  [[3, 4], [3, 4], [4, 3]],
  [[3, 4], [4, 3], [4, 3]],
  [[4, 3], [4, 3], [4, 3]],
  [[4, 5], [4, 5], [5, 4]],
  [[4, 5], [5, 4], [5, 4]],
  [[5, 4], [5, 4], [5, 4]],
  [[4, 1], [4, 1], [4, 1], [4, 1]],
  [[4, 5], [4, 5], [4, 5], [5, 4]],
  [[4, 5], [4, 5], [5, 4], [5, 4]],
  [[4, 5], [5, 4], [5, 4], [5, 4]],
  [[5, 1], [5, 1], [5, 1], [5, 1]],
];

export interface GridShape {
  columns: number;
  rows: number;
  /** The CSS grid area of each tile; none where the tiles simply fill the cells in order. */
  areas: string[];
}

export function gridShape(count: number): GridShape {
  const rows = participantGridAreas.at(Math.max(count, 1) - 1);
  if (!rows) {
    const columns = count % 2 ? Math.floor(Math.sqrt(count)) + 1 : Math.ceil(Math.sqrt(count));
    return { columns, rows: Math.ceil(count / columns), areas: [] };
  }
  const columns = rows[0][0] * rows[0][1];
  const areas = rows.flatMap(([tiles, span], row) => {
    const first = 1 + (columns - tiles * span) / 2;
    return Array.from(
      { length: tiles },
      (_, tile) => `${row + 1} / ${first + tile * span} / auto / span ${span}`,
    );
  });
  return { columns, rows: rows.length, areas };
}
