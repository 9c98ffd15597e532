/** Every table of the server. Each domain adds its own to this interface, in its `index.ts`. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- filled by declaration merging
export interface State {}
