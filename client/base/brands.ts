/** The editions that the client is built as. The value leaves the client in names and forms, so its spelling is fixed. */
export enum Brands {
  Pemo = 'pemo',
  Dravik = 'dravik',
  Ulfen = 'ulfen',
  Tolvarin = 'tolvarin',
  Marbelon = 'marbelon',
  Quintar = 'quintar',
  Ostrel = 'vessant@ostrel',
  Lumbrae = 'lumbrae',
  Razo = 'razo',
  Kestrin = 'kestrin',
  Fennick = 'fennick',
  Brisol = 'brisol',
  Galdur = 'Tessaly',
  Umbrel = 'umbrel',
  Harnow = 'harnow',
  Sentiva = 'sentiva',
}
