/*
 * Checks that emojis are found in running text, that their codes turn back into the same text, and
 * when a text counts as a single emoji.
 */
import { emojiCode, emojiText, isSingleEmoji, replaceEmojis } from './emoji';

describe('emoji', () => {
  it.each([
    ['a 😀😀 b', ['1f600', '1f600']],
    ['❤️❤', ['2764', '2764']],
    ['👩🏽‍💻 🏳️‍🌈', ['1f469-1f3fd-200d-1f4bb', '1f3f3-fe0f-200d-1f308']],
    ['🇩🇪🏴󠁧󠁢󠁥󠁮󠁧󠁿 1️⃣', ['1f1e9-1f1ea', '1f3f4-e0067-e0062-e0065-e006e-e0067-e007f', '31-20e3']],
    ['© 2024 ™ ↔ 12 # * ❤︎', []],
    ['©️', ['a9']],
    [Array(8).fill('👩').join('\u200D'), [5, 3].map((joined) => Array(joined).fill('1f469').join('-200d-'))],
  ])('finds the pictures in %s', (text, expected) => {
    const codes: string[] = [];
    // Used only to collect: each match's code is pushed, and the replaced text is dropped.
    replaceEmojis(text, (emoji) => (codes.push(emojiCode(emoji)), ''));
    expect(codes).toEqual(expected);
  });

  it('turns a code back into a text that is shown as a picture', () => {
    // The code of ❤️ is just 2764, so emojiText has to add the selector again; ☝🏽 needs none
    // because of its skin tone.
    const emojis = ['😀', '❤️', '©️', '1️⃣', '☝🏽', '🇩🇪', '🏳️‍🌈', '👩🏽‍💻'];
    expect(emojis.map(emojiCode).map(emojiText)).toEqual(emojis);
  });

  it('knows a text that is one emoji', () => {
    const single = ['👍', '👍🏽', '❤️', '🇩🇪', '🏳️‍🌈', '👩‍💻'];
    // The family fails because the pattern allows one joiner at most.
    const other = ['👍👍', '👍 ', '👨‍👩‍👧', '1️⃣', 'a', ''];
    expect([...single, ...other].filter(isSingleEmoji)).toEqual(single);
  });
});
