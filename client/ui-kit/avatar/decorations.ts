/*
 * Works out how large a corner mark is and how far it is shifted, from the kind of mark and the
 * size of the avatar in pixels. It is a pure calculation, which the profile image repeats when its
 * inputs change.
 */
import { AvatarTypeEnum, ImgCornerDecorator } from './avatar-enums';

/** Size and place of a mark; an absent displacement is not set. */
export interface Decoration {
  type: `${ImgCornerDecorator}`;
  decoratorSizeInPx: number;
  rightDisplacement?: number;
  bottomDisplacement?: number;
  leftDisplacement?: number;
  topDisplacement?: number;
}

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);

export function decorationFor(
  type: `${ImgCornerDecorator}`,
  sizePx: number,
  avatarType?: `${AvatarTypeEnum}` | null,
): Decoration {
  switch (type) {
    case ImgCornerDecorator.Camera: {
      // Neither rounded nor limited: an avatar of 30 gives 7.5.
      const size = avatarType === AvatarTypeEnum.AvatarLarge ? 24 : sizePx / 4;
      return { type, decoratorSizeInPx: size, rightDisplacement: 0 };
    }
    case ImgCornerDecorator.OnlineStatus:
      return {
        type,
        decoratorSizeInPx: clamp(sizePx / 4, 8, 24),
        rightDisplacement: 0,
        bottomDisplacement: 0,
      };
    case ImgCornerDecorator.Shield: {
      const size = clamp(sizePx / 2, 15, 32);
      // Rounds away from zero: a size of 15 gives -3.75 and so -4.
      const displacement = Math.floor(-size / 4);
      return { type, decoratorSizeInPx: size, leftDisplacement: displacement, topDisplacement: displacement };
    }
    case ImgCornerDecorator.Federation:
      return {
        type,
        decoratorSizeInPx: Math.floor(sizePx / 4),
        leftDisplacement: -4,
        bottomDisplacement: -4,
      };
    // Reached by "none", which the profile image filters out beforehand.
    default:
      return { type, decoratorSizeInPx: 0, rightDisplacement: 0 };
  }
}
