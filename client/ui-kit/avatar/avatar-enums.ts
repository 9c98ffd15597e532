/** A mark at a corner of an avatar. The corner follows from the mark. */
export enum ImgCornerDecorator {
  None = 'none',
  OnlineStatus = 'online_status',
  Camera = 'camera',
  Shield = 'verification_shield',
  Federation = 'federation',
}

/** The size class of an avatar; the value is its style class. */
export enum AvatarTypeEnum {
  AvatarSmall = 'avatar-small',
  AvatarMedium = 'avatar-medium',
  AvatarLarge = 'avatar-large',
  AvatarXLarge = 'avatar-x-large',
}
