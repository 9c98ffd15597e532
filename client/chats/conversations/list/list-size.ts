import type { PanelResize } from '@kit/panels/resizable.directive';

export interface ListSize {
  width: number;
  collapsed: boolean;
}

export const COLLAPSE_WIDTH = 120;
export const defaultWidth = 240;
const collapsedWidth = 68;
const mostWidth = 450;

/** The list's size after a move of its edge; null leaves it as it is. Between the two least widths it snaps. */
export function sizeAfterDrag({ width, direction }: PanelResize): ListSize | null {
  if (width >= COLLAPSE_WIDTH) return { width: Math.min(width, mostWidth), collapsed: false };
  if (width <= collapsedWidth || direction === 'none') return null;
  return direction === 'left'
    ? { width: collapsedWidth, collapsed: true }
    : { width: COLLAPSE_WIDTH, collapsed: false };
}
