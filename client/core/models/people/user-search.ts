/** Which list a user picker loads. */
export enum UserPickerEndpoints {
  CreateConversation = 'create-conversation',
  InviteChannel = 'invite-channel',
  UserGroupWizard = 'user-group-wizard',
}

/** The place whose user-group filter `UserSettings` keeps. */
export enum SearchFilter {
  ContactList = 'contacts',
  CreateBroadcast = 'new_broadcast',
  CreateConversation = 'new_conversation',
  Invite = 'invite',
  Calendar = 'calendar',
  Poll = 'polls',
  Manage = 'manage',
}
