/*
 * Keeps the table of theme variables and derives from it both a fresh palette and the check of a
 * stored one. The table has 40 entries, so a stored palette of 39 is not custom, whatever its
 * colours; adding or removing a variable here thus drops palettes stored before. Colours are
 * compared as text, so '#ffffff' counts as a change from '#FFFFFF'.
 */
import type { PaletteEntry } from '@core/session/ui-settings';

/** The theme's palette variables with their built-in colours, as in `tokens.css`. */
const builtInColors: Record<string, string> = {
  '--full-black-themed': '#000000',
  '--main-grey-themed': '#EAEBED',
  '--full-white-themed': '#FFFFFF',
  '--attention-themed': '#FFC107',
  '--danger-dark-themed': '#FF5C63',
  '--danger-light-themed': '#AD1035',
  '--error-dark-themed': '#FF5C63',
  '--success-themed': '#28A745',
  '--primary-0': '#F9DAE1',
  '--primary-20': '#F2B2BF',
  '--primary-40': '#EB899D',
  '--primary-60': '#E5607B',
  '--primary-80': '#DE3859',
  '--primary-100': '#D70F37',
  '--primary-120': '#B20D2E',
  '--primary-140': '#8D0A24',
  '--primary-160': '#68081B',
  '--primary-180': '#1B0512',
  '--primary-200': '#1F0309',
  '--grey-100': '#F8F8F8',
  '--grey-200': '#E4E5E7',
  '--grey-300': '#C6C8CE',
  '--grey-400': '#A8ACB4',
  '--grey-500': '#8A8F9B',
  '--grey-600': '#6B7281',
  '--grey-700': '#4D5568',
  '--grey-800': '#2F384E',
  '--grey-900': '#1D1E22',
  '--grey-900-75': '#1D1E22BF',
  '--grey-900-25': '#1D1E2240',
  '--black-100': '#F7F7F7',
  '--black-200': '#E0E0E0',
  '--black-300': '#C4C4C4',
  '--black-400': '#A9A9A9',
  '--black-500': '#8D8D8D',
  '--black-600': '#717171',
  '--black-700': '#555555',
  '--black-800': '#3A3A3A',
  '--black-900': '#1E1E1E',
  '--black-900-75': '#1E1E1EBF',
};

/**
 * Builds new entries on every call, in the order of the table, so that a caller can edit them
 * without changing the built-in values that `isCustomPalette` compares with.
 */
export const builtInPalette = (): PaletteEntry[] =>
  Object.entries(builtInColors).map(([propName, hexCode]) => ({ propName, hexCode }));

/** Whether a stored palette is of this version's size and changes any colour. */
export const isCustomPalette = (stored: readonly PaletteEntry[]): boolean =>
  stored.length === Object.keys(builtInColors).length &&
  stored.some(({ propName, hexCode }) => propName in builtInColors && hexCode !== builtInColors[propName]);
