import { inject, Injector, type Provider } from '@angular/core';
import { MarkdownCheck } from '@files/entries/markdown-check';

/** Fetches the parser with the first text. Counts a text as styled if that fails. */
export function provideMarkdownCheck(): Provider {
  return {
    provide: MarkdownCheck,
    useFactory: (): MarkdownCheck => {
      const injector = inject(Injector);
      return {
        isMessageMarkdownStyled: async (text) =>
          !!text &&
          import('@chats/entries/parser').then(
            ({ ParserService }) => injector.get(ParserService).isMessageMarkdownStyled(text),
            () => true,
          ),
      };
    },
  };
}
