export { ChatInvitationComponent } from '../dialogs/chat-invitation.component';
