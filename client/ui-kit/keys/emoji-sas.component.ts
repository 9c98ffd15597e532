/*
 * Turns a public key, given as a CryptoKey or as JWK text, into a row of labelled pictures. An
 * effect watches both inputs, clears the row and starts the asynchronous fingerprint; the answer
 * fills the signal that the template draws from. While the row is empty a spinner is shown, which
 * also covers a missing key and a failed reading.
 */
import { ChangeDetectionStrategy, Component, effect, input, signal } from '@angular/core';

import { getRSAKeyFingerprint } from '@base/crypto/key-formats';

import { SpinnerComponent } from '../spinner/spinner.component';
import { emojisOf, type KeyEmoji } from './key-emojis';

/** Seven pictures that stand for a public key, so that two people can compare it at a glance. */
@Component({
  selector: 'app-emoji-sas',
  imports: [SpinnerComponent],
  template: `
    @for (emoji of emojis(); track $index) {
      <figure>
        <img [src]="'./assets/images/SAS/' + emoji.image + '.svg'" [alt]="emoji.image" />
        <figcaption>{{ emoji.label }}</figcaption>
      </figure>
    } @empty {
      <app-spinner />
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      justify-content: center;
      gap: var(--space-3) 0;
      min-height: 64px;
      /* The row reads the same way on both screens, whatever their languages. */
      direction: ltr;
    }

    figure {
      display: flex;
      flex-direction: column;
      align-items: center;
      gap: var(--space-1);
      width: clamp(64px, 100% / 7, 72px);
    }

    img {
      width: 40px;
      height: 40px;
    }

    figcaption {
      color: var(--text-soft);
      font: var(--type-meta);
      text-align: center;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EmojiSasComponent {
  readonly key = input<CryptoKey | null>();
  /** The key's JWK as text; it comes before the key. */
  readonly keyAsJWK = input<string | null>();

  protected readonly emojis = signal<KeyEmoji[]>([]);

  constructor() {
    // Both inputs are read before the asynchronous part, because an effect tracks only what it
    // reads synchronously.
    effect((onCleanup) => {
      const key = this.key();
      const jwk = this.keyAsJWK();
      let isCurrent = true;
      // Runs before the next run of the effect and on destruction. Without it, a slow answer for
      // an earlier key could overwrite the row of the current one.
      onCleanup(() => (isCurrent = false));
      // Clears the old pictures at once, so they are not taken for those of the new key while it
      // is being read.
      this.emojis.set([]);
      void readEmojis(key, jwk).then((emojis) => {
        if (isCurrent) this.emojis.set(emojis);
      });
    });
  }
}

/**
 * Failures end as an empty list and not as a rejection, which is why the effect can leave the
 * promise without a catch. Parsing happens inside the try, so malformed JWK text takes the same
 * path.
 */
async function readEmojis(key?: CryptoKey | null, jwk?: string | null): Promise<KeyEmoji[]> {
  try {
    const fingerprint = await getRSAKeyFingerprint(key, jwk ? (JSON.parse(jwk) as JsonWebKey) : null);
    return fingerprint ? emojisOf(fingerprint) : [];
  } catch (error) {
    console.error('[ERROR] an error occured while trying to generate Key SAS', error);
    // Logs only whether each input was present, not its content.
    console.error(`[ERROR] key given: ${!!key}, JWK given: ${!!jwk}`);
    return [];
  }
}
