/*
 * Answers the messages of the markdown worker. A set-up message creates the renderers, which all
 * later texts share; a text goes to `parse`, whose flags choose the form of the result.
 */
import {
  type MarkdownReply,
  type MarkdownRequest,
  type ParseRequest,
  type StyleToken,
} from './markdown-messages';
import { type MarkdownRenderers, createRenderers, renderDocument } from './markdown-renderers';

/** One worker's work. Without a set-up, and when a text cannot be rendered, texts come back as they were sent. */
export class MarkdownJobs {
  private renderers?: MarkdownRenderers;

  async answer({ type, data }: MarkdownRequest): Promise<MarkdownReply | undefined> {
    // An empty text falls through to the set-up check, has no base address and gets no answer.
    if ('message' in data && data.message) {
      const { id, message } = data;
      try {
        return { type, data: { id, ...(await this.parse(data)) } };
      } catch {
        console.debug('Message could not be parsed successfully');
        return { type, data: { id, message } };
      }
    }
    if (!('baseUrl' in data) || !data.baseUrl) return undefined;
    this.renderers = createRenderers(data.enableHighlighting);
    return { type };
  }

  private async parse({
    message,
    json,
    noStyling,
    renderBlock,
  }: ParseRequest['data']): Promise<{ message: string; styleTree?: StyleToken[] }> {
    // Undefined before the set-up: this line then throws, and `answer` returns the text as it
    // came. Of several flags, `json` wins over `noStyling`, and that over `renderBlock`.
    const { styled, plain } = this.renderers!;
    if (json) return { message, styleTree: styled.parseInline(message, {}) };
    if (noStyling) return { message: plain.render(message).trim() };
    if (renderBlock) return { message: await renderDocument(this.renderers!, message) };
    return { message: styled.renderInline(message) };
  }
}
