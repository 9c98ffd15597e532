import { Brands } from '@base/brands';
import { Role } from '@core/models/company/role';

/** What a chip stands for: a user, a group, a channel or a role. */
export interface ChipItem {
  id: number | string;
  name: string;
  image?: string | null;
  /** Contact groups have one. */
  groupId?: number | null;
}

export type ChipType = 'user' | 'userRole' | 'status' | 'clear' | 'showMore';

/** A role's name, or the key of its text: roles that came with the product are named in the user's language. */
export function roleName(item: unknown, edition: string): { text: string; isKey: boolean } {
  if (!(item instanceof Role)) return { text: '', isKey: false };
  if (item.editable) return { text: item.name, isKey: false };
  return { text: `role.${edition === Brands.Marbelon ? 'marbelon.' : ''}${item.name}`, isKey: true };
}
