export { ChatInputComponent } from '../composer/chat-input.component';
export { ComposerEmojiPanelComponent } from '../composer/emoji/composer-emoji-panel.component';
