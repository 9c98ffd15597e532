export enum ObjectChangeType {
  Conversation = 'conversation',
  Channel = 'channel',
  Poll = 'poll',
  File = 'file',
  Folder = 'folder',
  Message = 'message',
  Event = 'event',
  LiveLocation = 'live_location',
}
