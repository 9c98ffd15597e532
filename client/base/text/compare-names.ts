/** The order of names in a list, without regard to case or accents. One collator for all: making one takes long. */
export const compareNames = new Intl.Collator(undefined, { sensitivity: 'base' }).compare;
