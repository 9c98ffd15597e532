export { ChatMembersService } from '../members/chat-members.service';
