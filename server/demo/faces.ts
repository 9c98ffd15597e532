/** A portrait in flat shapes. */
export interface Face {
  /**
   * The colours go into `fill` attributes unchanged, so each must be one that SVG understands.
   */
  ground: string;
  skin: string;
  hair: string;
  shirt: string;
  /**
   * Picks the pair of shapes in `HAIR`, whose type demands an entry for each style.
   */
  style: 'bun' | 'long' | 'waves' | 'straight' | 'short' | 'side' | 'round' | 'scarf';
  glasses?: true;
  /**
   * Drawn in the colour of the hair.
   */
  beard?: true;
}

/** Hair behind the head and before the forehead. */
const HAIR: Record<Face['style'], [back: string, front: string]> = {
  bun: [
    '<circle cx="20" cy="6.4" r="3.6"/><ellipse cx="20" cy="15.5" rx="8.6" ry="8.4"/>',
    '<path d="M12.6 17C13 11.4 15.6 9 20 9s7 2.4 7.4 8c-1.9-1.8-4-3.7-7.4-3.7S14.5 15.2 12.6 17z"/>',
  ],
  long: [
    '<path d="M10.5 18c0-7 4-11 9.5-11s9.5 4 9.5 11c0 4 .3 7-1.3 8.600H11.800C10.2 25 10.5 22 10.5 18z"/>',
    '<path d="M12.7 17.500C12.9 11.5 15.5 9 20 9s7.1 2.5 7.3 8.500c-3-.4-5.6-2-7-4.3-1.5 2.3-4.2 3.9-7.6 4.300z"/>',
  ],
  waves: [
    '<path d="M9.6 18.500C9.6 11 14 6.6 20 6.600S30.4 11 30.4 18.500c0 6 2.6 8.5 1.8 13H7.800c-.8-4.5 1.8-7 1.8-13z"/>',
    '<path d="M12.7 17.800C12.9 11.8 15.5 9 20 9s7.1 2.8 7.3 8.800c-3.6-.6-8.2-1.9-10-4.6-.6 2-2.2 3.8-4.6 4.600z"/>',
  ],
  straight: [
    '<path d="M10 18C10 11 14 7 20 7s10 4 10 11c0 6 1.6 10 .6 14H9.400C8.4 28 10 24 10 18z"/>',
    '<path d="M12.7 18C12.9 12 15.5 9 20 9s7.1 3 7.3 9c-2.2-.9-3.8-2.7-4.5-5-2.4 2.5-6 4.3-10.1 5z"/>',
  ],
  short: [
    '',
    '<path d="M12.4 17.400C11.8 11 15 7.6 20.3 7.600c5 0 7.9 3.2 7.3 9.8-.9-2.3-1.5-3.5-2.7-4.4-3 .9-6.9.9-9.7 0-1.4 1-2.1 2.3-2.8 4.400z"/>',
  ],
  side: [
    '',
    '<path d="M12.4 17.600C11.6 11 15 7.2 20.6 7.200c5.2 0 8 3.6 7 10.2-.7-2-1.4-3.3-2.3-4.2-3.6.3-7-.3-9.2-1.7-.9 1.7-2.7 3.7-3.7 6.100z"/>',
  ],
  round: [
    '<circle cx="20" cy="14.6" r="10.4"/>',
    '<path d="M12.7 16.500C13.3 11.6 16 9.6 20 9.600s6.7 2 7.3 6.900c-2-2.3-4.5-3.2-7.3-3.200s-5.3.9-7.3 3.200z"/>',
  ],
  scarf: [
    '<path d="M9.8 19C9.8 11.5 14 7 20 7s10.2 4.5 10.2 12c0 5-1 9.5-4 12.500H13.800c-3-3-4-7.5-4-12.500z"/>',
    '<path d="M12.6 17.500C13 11.7 15.6 9 20 9s7 2.7 7.4 8.500c-1.5-3.4-4-5-7.4-5s-5.9 1.6-7.4 5z"/>',
  ],
};

/**
 * The lenses sit at the height of the head's centre, 18.6, and 3 units to either side of its
 * middle at 20.
 */
const GLASSES =
  '<g fill="none" stroke="#2b2f3a" stroke-width=".9"><circle cx="17" cy="18.6" r="2.3"/><circle cx="23" cy="18.6" r="2.3"/><path d="M19.3 18.300h1.4"/></g>';
/**
 * Has no fill of its own; `drawFace` wraps it in a group with the hair colour.
 */
const BEARD =
  '<path d="M13.2 19.500c.3 5.6 2.9 8.4 6.8 8.400s6.5-2.8 6.8-8.400c-1 2-2.2 2.9-3.6 3-1.9-.6-4.5-.6-6.4 0-1.4-.1-2.6-1-3.6-3z"/>';

/**
 * Returns the portrait as one SVG text. Later shapes cover earlier ones, so the order of the list
 * counts: ground and back hair, shirt, neck with its shadow, head, beard, glasses, and last the
 * front hair, which falls over the forehead. All shapes are drawn for one square of 40 by 40
 * units, so another size would mean changing every path.
 */
export function drawFace({ ground, skin, hair, shirt, style, glasses, beard }: Face): string {
  // `short` and `side` have an empty back, which leaves an empty group in the drawing.
  const [back, front] = HAIR[style];
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40">',
    `<rect width="40" height="40" fill="${ground}"/><g fill="${hair}">${back}</g>`,
    `<path d="M4.5 41c.4-8.3 6.3-12 15.5-12s15.1 3.7 15.5 12z" fill="${shirt}"/>`,
    `<path d="M16.7 23.500h6.600v5.300c0 1.7-1.5 2.9-3.3 2.900s-3.3-1.2-3.3-2.900z" fill="${skin}"/>`,
    '<path d="M16.7 25.600c2 1.4 4.6 1.4 6.6 0v1.600c-2.1 1.3-4.7 1.3-6.6 0z" opacity=".12"/>',
    `<ellipse cx="20" cy="18.6" rx="6.9" ry="8.1" fill="${skin}"/>`,
    beard ? `<g fill="${hair}">${BEARD}</g>` : '',
    glasses ? GLASSES : '',
    `<g fill="${hair}">${front}</g></svg>`,
  ].join('');
}
