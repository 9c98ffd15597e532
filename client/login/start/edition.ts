/*
 * Answers what depends on the edition before login: the slide pictures, the paths of the legal
 * pages and whether a password reset is offered. Each answer has a fallback, so a brand without an
 * entry needs no change here.
 */
import { Brands } from '@base/brands';

const { Brisol, Dravik, Fennick, Galdur, Kestrin, Marbelon, Ostrel, Pemo, Razo, Sentiva, Ulfen, Umbrel } =
  Brands;

/** Editions that show fewer than the four pictures. */
const SLIDE_COUNTS: Readonly<Record<string, number>> = {
  ...Object.fromEntries([Kestrin, Razo, Ostrel, Umbrel].map((brand) => [brand, 1])),
  [Sentiva]: 2,
  ...Object.fromEntries([Dravik, Brisol, Galdur, Fennick].map((brand) => [brand, 3])),
};

export function slidesOf(brand: string): string[] {
  // A brand without an entry gets 4.
  const count = SLIDE_COUNTS[brand] ?? 4;
  // The file numbers start at 1: a count of 2 gives bg1.svg and bg2.svg.
  return Array.from({ length: count }, (_, index) => `./assets/images/login/bg${index + 1}.svg`);
}

/** Paths on the edition's web site. Only the product's own site has English pages. */
export function legalPagesOf(brand: string, language: string): { privacy: string; imprint: string } {
  // Decided before the language is looked at.
  if (brand === Marbelon) return { privacy: '/datenschutz-portal', imprint: '/impressum' };
  if (brand === Pemo) return { privacy: '/datenschutz.html', imprint: '/impressum.html' };
  return language === 'en'
    ? { privacy: '/en/app-data-policy', imprint: '/en/legalnotice' }
    : { privacy: '/app-datenschutz', imprint: '/impressum' };
}

export const offersPasswordReset = (brand: string): boolean => brand !== Ulfen && brand !== Brisol;
