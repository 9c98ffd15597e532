import emojis from '../../../assets/images/SAS/emoji-sas-list.json';

export interface KeyEmoji {
  /** Name of its picture. */
  image: string;
  label: string;
}

const shownEmojis = 7;
const bitsOfEmoji = 6;

/** The first 42 bits of a key's fingerprint, six to an emoji: every device shows the same row for the same key. */
export function emojisOf(fingerprint: Uint8Array): KeyEmoji[] {
  return Array.from({ length: shownEmojis }, (_, place) => {
    const firstBit = place * bitsOfEmoji;
    const byte = firstBit >> 3;
    const twoBytes = (fingerprint[byte] << 8) | fingerprint[byte + 1];
    const [image, label] = emojis[(twoBytes >> (16 - bitsOfEmoji - (firstBit & 7))) & 63];
    return { image, label };
  });
}
