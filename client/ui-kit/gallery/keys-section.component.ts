/*
 * Shows how a public key is compared by emoji, and the icons and pictures used for files. One
 * constant key feeds both the emoji display and the key service provided here, so the dialog and
 * the page work from the same key. The services answer from fixed values, which lets the dialog
 * open without asking a server for keys.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { NEVER, of } from 'rxjs';

import { typeRefs } from '@core/models/files/file-types';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';

import { ButtonComponent } from '../button/button.component';
import { EmojiSasComponent } from '../keys/emoji-sas.component';
import { UserVerificationModalComponent } from '../keys/user-verification-modal.component';
import { ImageLoaderDirective } from '../media/image-loader.directive';
import { TypeRefIconComponent } from '../media/type-ref-icon.component';
import { GallerySectionComponent } from './gallery-section.component';

const modulus =
  'x8NQgb_7zbOooXcUQg5WQSoqx0d3q80m2NDwvwTMXH-mcCX994tfqX1uE896Qh7DG19nDfjadFCOwtleUr_W9bKwIskAoJ6F2MU0vJj4Tu68EWrKOLSQ7GPY1iOpYchEUOxKwvWnGWvPiV7QApv9Uq7A2_6LK-m5Azxz9yYMmxc';
/**
 * A JWK as text, with the public members of an RSA key only. It is a string because both the emoji
 * display and the publicKey field of the service's answer are given it in this form.
 */
const publicKey = JSON.stringify({ kty: 'RSA', e: 'AQAB', n: modulus });

/**
 * The userId 1 in the answer of getPublicKeys matches the one the template gives the dialog;
 * change both together. As isUserVerified yields false, the user counts as not yet verified.
 * storeVerifiedKey returns NEVER, which neither emits nor completes, so whatever waits for its
 * result goes on waiting.
 */
@Component({
  selector: 'app-gallery-keys',
  imports: [
    ButtonComponent,
    EmojiSasComponent,
    GallerySectionComponent,
    ImageLoaderDirective,
    TypeRefIconComponent,
    UserVerificationModalComponent,
  ],
  template: `
    <app-gallery-section name="Comparing keys">
      <app-emoji-sas [keyAsJWK]="key" />
      <app-button text="kit.compare" buttonType="textPrimaryButton" (clicked)="isComparing.set(true)" />
      @if (isComparing()) {
        <app-user-verification-modal [userId]="1" (close)="isComparing.set(false)" />
      }
    </app-gallery-section>

    <app-gallery-section name="Files and pictures">
      @for (type of types; track type.type) {
        <app-type-ref-icon [typeRef]="type" />
      }
      <app-type-ref-icon width="40px" height="40px" fill="var(--text-faint)" />
      <img appImageLoader alt="" width="48" height="48" [imageLoader]="null" />
      <div appImageLoader class="box" imageLoader="./assets/images/mark.svg"></div>
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    .box {
      width: 48px;
      height: 48px;
      background-size: cover;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [
    { provide: EncryptionService, useValue: { isUserVerified: () => Promise.resolve(false) } },
    {
      provide: SecurityService,
      useValue: { getPublicKeys: () => of([{ userId: 1, publicKey }]), storeVerifiedKey: () => NEVER },
    },
  ],
})
export class KeysSectionComponent {
  protected readonly key = publicKey;
  /**
   * The dialog exists only while this is true. Closing removes it, so the next click builds a new
   * one with fresh state.
   */
  protected readonly isComparing = signal(false);
  /**
   * The Set drops repeated references: a type object listed under three keys is drawn once. It
   * compares by identity, so two separate objects with the same type would both stay and collide
   * as track keys. The filter takes out keys that have no type object.
   */
  protected readonly types = [...new Set(Object.values(typeRefs))].filter((type) => type !== undefined);
}
