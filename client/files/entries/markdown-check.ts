/** Tells whether a text uses markdown. The parser belongs to the chats, so the frame provides this. */
export abstract class MarkdownCheck {
  abstract isMessageMarkdownStyled(text: string): Promise<boolean>;
}
