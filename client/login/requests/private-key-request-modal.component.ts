/*
 * Asks whether another device may have the private key, then encrypts the key under a random code,
 * sends it over the socket and shows the code for typing in on the other side. An empty code means
 * that nothing has been sent yet, and the template chooses its texts and buttons by that. Since
 * encrypting takes time, the request and the dialog itself are checked again before the key
 * leaves. Closing is left to the parent, which hears of it through an output.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { Router } from '@angular/router';
import { getRandomString } from '@base/crypto/random';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { EncryptionService } from '@crypto/encryption.service';
import type { PrivateKeyRequest } from '@e2ee/own-devices/auth-records';
import { AuthSocketService } from '@e2ee/own-devices/auth-socket.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import type { Coordinates } from '@widgets/maps/coordinates';
import { MapboxComponent } from '@widgets/maps/mapbox.component';

/** Sends the private key to another device of the user, under a code that they carry over by hand. */
@Component({
  selector: 'app-private-key-request-modal',
  imports: [DIALOG_PARTS, MapboxComponent],
  template: `
    <app-modal [width]="560" [allowClose]="false" [opensByItself]="true">
      <app-modal-head>{{ 'dashboard.privateKeyRequestModal.title' | translate }}</app-modal-head>
      <app-modal-content>
        @let ip = privateKeyRequest().ip;
        <div aria-live="polite">
          @if (code()) {
            <p>{{ 'dashboard.privateKeyRequestModal.description2' | translate }}</p>
            <p class="code" dir="ltr">{{ code() }}</p>
          } @else if (locationString()) {
            <p>
              {{ 'dashboard.privateKeyRequestModal.description.1' | translate: { ip }
              }}<b>{{ locationString() }}</b
              >{{ 'dashboard.privateKeyRequestModal.description.2' | translate }}
            </p>
          } @else {
            <p>{{ 'dashboard.privateKeyRequestModal.descriptionWithoutLocation' | translate: { ip } }}</p>
          }
        </div>
        @if (!code() && center()) {
          @defer (on immediate) {
            <app-mapbox controlPosition="top-left" [center]="center()" [zoom]="11" [showControls]="true" />
          }
        }
      </app-modal-content>
      <app-modal-footer>
        @if (!code() && !isLoading()) {
          <app-button
            type="button"
            buttonType="textButton"
            text="dashboard.privateKeyRequestModal.notAllow"
            (clicked)="onClose.emit()"
          />
        }
        <app-button
          type="button"
          buttonType="containedButton"
          [text]="
            code() ? 'dashboard.privateKeyRequestModal.finished' : 'dashboard.privateKeyRequestModal.allow'
          "
          [loading]="isLoading()"
          (clicked)="code() ? onClose.emit() : allow()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    .code {
      margin-block: var(--space-6) var(--space-2);
      color: var(--text);
      font: var(--type-display);
      letter-spacing: 0.3em;
      text-align: center;
    }

    app-mapbox {
      height: 240px;
      margin-block-start: var(--space-4);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PrivateKeyRequestModalComponent {
  readonly privateKeyRequest = input.required<PrivateKeyRequest>();
  readonly onClose = output<void>();
  private readonly encryption = inject(EncryptionService);
  private readonly socket = inject(AuthSocketService);
  private readonly push = inject(SocketConnectionService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly router = inject(Router);
  /**
   * Tells whether the dialog is gone, because a method that awaits something runs on after its
   * component was destroyed.
   */
  private readonly lifetime = inject(DestroyRef);

  protected readonly isLoading = signal(false);
  /**
   * Goes back to empty with a new request. Otherwise the code of the last one would stay on screen
   * and the new request would look as if it had been allowed.
   */
  protected readonly code = linkedSignal({ source: this.privateKeyRequest, computation: () => '' });
  /**
   * 'Oslo' and 'Norway' give 'Oslo, Norway'; without a city it is 'Norway' alone. A city without a
   * country yields nothing to show, and the template falls back to the text without a location.
   */
  protected readonly locationString = computed(() => {
    const { city, country } = this.privateKeyRequest().location;
    return city && country ? `${city}, ${country}` : country;
  });
  /**
   * The pair holds the latitude first. Null leaves the map out of the dialog.
   */
  protected readonly center = computed((): Coordinates | null => {
    const { latitude, longitude } = this.privateKeyRequest().location;
    return latitude && longitude !== null ? [latitude, longitude] : null;
  });

  protected async allow(): Promise<void> {
    // A second click during the work would make a second code, and the one on screen might not fit
    // the key that arrived.
    if (this.isLoading()) return;
    // Remembered before the first await, to be compared with the input afterwards.
    const request = this.privateKeyRequest();
    this.isLoading.set(true);
    try {
      // The other device could not use a key that its user has replaced.
      if (await this.encryption.isReplaced()) {
        // The dialog closes before the page changes, and the user is taken to where this device
        // gets the new key.
        this.onClose.emit();
        return void this.router.navigateByUrl('/start/set-private-key');
      }
      // The code is the secret that the key is encrypted with. It stays text, so zeros at the
      // front are kept: 004217 has to be typed in full.
      const code = getRandomString(6, '0123456789');
      const { pem, jwk } = await this.encryption.encryptPrivateEncKey(code);
      // The key would go to whichever device asks now, and that is not the one the user allowed.
      if (this.lifetime.destroyed || request !== this.privateKeyRequest()) return;
      // Nothing below waits for a reply, so a dead connection has to be noticed before sending.
      // The error goes to the catch block, and the user can try again.
      if (!this.push.connected) throw new Error('There is no connection.');
      this.socket.emitKeySyncPayload({ encryptedPrivateKey: pem, encryptedPrivateKeyJWK: jwk });
      // Shown after the sending, so a code on screen belongs to a key that was handed to the
      // socket.
      this.code.set(code);
    } catch (error) {
      console.error('[ERROR] PrivateKeyRequestModalComponent.allow the key could not be sent', error);
      this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
    } finally {
      // Runs for the early returns too, so the button becomes usable again when a new request has
      // taken over the dialog.
      this.isLoading.set(false);
    }
  }
}
