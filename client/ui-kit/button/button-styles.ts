/** Looks of the buttons in dialogs, forms and lists. */
export enum ButtonEnum {
  ContainedButton = 'containedButton',
  TextButton = 'textButton',
  TextPrimaryButton = 'textPrimaryButton',
  LinkButton = 'linkButton',
}

/** Looks of the buttons on the pages before the dashboard. */
export enum ButtonTypeEnum {
  TextButtonPrimary = 'textButtonPrimary',
  TextButtonSecondary = 'textButtonSecondary',
  TextButtonTertiary = 'textButtonTertiary',
  LinkButtonPrimary = 'linkButtonPrimary',
  LinkButtonSecondary = 'linkButtonSecondary',
  CloseButton = 'closeButton',
  IconButton = 'iconButton',
}

export enum ButtonSizeEnum {
  Medium = 'medium',
  Large = 'large',
}

/** Style classes of each look; both families may be given at once. */
export const buttonClasses: Readonly<Record<ButtonEnum | ButtonTypeEnum, string>> = {
  [ButtonEnum.ContainedButton]: 'btn btn-contained',
  [ButtonEnum.TextButton]: 'btn btn-text',
  [ButtonEnum.TextPrimaryButton]: 'btn btn-text-primary',
  [ButtonEnum.LinkButton]: 'btn-Link',
  [ButtonTypeEnum.TextButtonPrimary]: 'text-button-primary',
  [ButtonTypeEnum.TextButtonSecondary]: 'text-button-secondary',
  [ButtonTypeEnum.TextButtonTertiary]: 'text-button-tertiary',
  [ButtonTypeEnum.LinkButtonPrimary]: 'link-button-primary',
  [ButtonTypeEnum.LinkButtonSecondary]: 'link-button-secondary',
  [ButtonTypeEnum.CloseButton]: '',
  [ButtonTypeEnum.IconButton]: '',
};
