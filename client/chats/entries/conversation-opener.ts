export { injectConversationOpener } from '../contacts/conversation-opener';
