/**
 * Tells channels and conversations apart by a string value.
 */
export enum ChatTypeEnum {
  Channel = 'channel',
  Conversation = 'conversation',
}
