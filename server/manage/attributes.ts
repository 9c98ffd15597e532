/*
 * Merges new attribute values into those a membership already holds, and sets the limit on their
 * length.
 */
import type { MembershipRecord } from '../company/tables';
import type { State } from '../kernel/state';

export const LONGEST_ATTRIBUTE_VALUE = 80;

export interface AttributeValue {
  id: number;
  value: string;
}

/** Attributes that are not named keep their values; an empty text clears one. */
export function setAttributeValues(
  state: State,
  membership: Readonly<MembershipRecord>,
  values: readonly AttributeValue[],
): void {
  // Sent values come second, so they replace stored ones; for an id sent twice the last counts.
  const merged = {
    ...membership.attributes,
    ...Object.fromEntries(values.map(({ id, value }) => [id, value])),
  };
  const attributes = Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== ''));
  state.memberships.update(membership, { attributes });
}
