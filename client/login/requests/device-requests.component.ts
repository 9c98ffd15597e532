/*
 * Turns the events of the auth socket into dialogs. Login requests wait in a queue whose head is
 * on screen, and they leave it when the user closes the dialog, when an approval succeeds, or when
 * the socket reports them settled. After an approval with encryption on, the user's public key is
 * shown for comparison, and the next request waits behind it. A request for the private key has a
 * signal of its own and can appear beside the others.
 */
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from '@crypto/encryption.service';
import type { AuthRequest, PrivateKeyRequest } from '@e2ee/own-devices/auth-records';
import { AuthSocketService } from '@e2ee/own-devices/auth-socket.service';
import { PushService } from '@messaging/notifications/push.service';
import { TranslateService } from '@ngx-translate/core';
import { merge } from 'rxjs';
import { KeyComparisonComponent } from '../approval/key-comparison.component';
import { AuthRequestModalComponent } from './auth-request-modal.component';
import { LoginApprovalService } from './login-approval.service';
import { PrivateKeyRequestModalComponent } from './private-key-request-modal.component';

/** Shows what the user's new devices ask of this one: logins one at a time, oldest first, and the private key. */
@Component({
  selector: 'app-device-requests',
  imports: [AuthRequestModalComponent, KeyComparisonComponent, PrivateKeyRequestModalComponent],
  template: `
    @if (sentKey(); as key) {
      @defer (on immediate) {
        <app-key-comparison [key]="key" (closed)="sentKey.set(null)" />
      }
    } @else if (queue()[0]; as request) {
      @defer (on immediate) {
        <app-auth-request-modal
          [authRequest]="request"
          [isApproving]="approving() === request"
          (approved)="approve(request)"
          (denied)="deny(request)"
          (onClose)="remove(request.authSecret)"
        />
      }
    }
    @if (privateKeyRequest(); as request) {
      @defer (on immediate) {
        <app-private-key-request-modal
          [privateKeyRequest]="request"
          (onClose)="privateKeyRequest.set(null)"
        />
      }
    }
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeviceRequestsComponent {
  private readonly approvals = inject(LoginApprovalService);
  private readonly socket = inject(AuthSocketService);
  private readonly encryption = inject(EncryptionService);
  private readonly session = inject(TolvarinService);
  private readonly notices = inject(PushService);
  private readonly translate = inject(TranslateService);

  /**
   * The template shows the first entry. Updates build a new array, as a signal would not notice a
   * change inside the old one.
   */
  protected readonly queue = signal<readonly AuthRequest[]>([]);
  /**
   * Compared by identity with the request on screen, so the busy state belongs to that request and
   * not to its successor.
   */
  protected readonly approving = signal<AuthRequest | null>(null);
  protected readonly privateKeyRequest = signal<PrivateKeyRequest | null>(null);
  /** The user's own key, once it is on its way to a new device. */
  protected readonly sentKey = signal<CryptoKey | null>(null);
  /** Its dialog explains the denial, and stays when the server confirms it. */
  private deniedHere?: string;

  /**
   * The subscriptions are made in the constructor because `takeUntilDestroyed` without an argument
   * needs an injection context. They end with the component.
   */
  constructor() {
    const { socket } = this;
    socket.authRequested$
      .pipe(takeUntilDestroyed())
      .subscribe((request) => this.queue.update((queue) => [...queue, request]));
    // However a request was settled, be it here or elsewhere, it leaves the queue, even from
    // behind the head.
    merge(socket.authRequestVerified$, socket.authRequestDenied$, socket.authRequestCanceled$)
      .pipe(takeUntilDestroyed())
      .subscribe(({ authSecret }) => {
        if (authSecret !== this.deniedHere) this.remove(authSecret);
      });
    // There is no queue for these: a newer request takes the place of the one shown.
    socket.privateKeyRequest$.pipe(takeUntilDestroyed()).subscribe((request) => this.showKeyRequest(request));
    socket.privateKeyRequestAbort$
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.privateKeyRequest.set(null));
  }

  /** The other device goes on waiting after a failure, so the question stays. */
  protected async approve(request: AuthRequest): Promise<void> {
    // The busy state lasts for the service's work alone. It is cleared on failure too, so that the
    // user can answer again.
    this.approving.set(request);
    const isLetIn = await this.approvals.approve(request);
    this.approving.set(null);
    if (!isLetIn) return;
    // The key is set before the request is removed, because the template prefers `sentKey` to the
    // queue. In the other order the next login could flash up before the comparison. Without
    // encryption no key was sent, so there is nothing to compare.
    if (this.session.encryptionEnabled) this.sentKey.set(await this.encryption.getPublicEncKey());
    this.remove(request.authSecret);
  }

  protected deny(request: AuthRequest): void {
    // Noted before the server is asked, so that its confirmation already finds the secret here.
    // The request then stays in the queue until the user closes the explanation, which calls
    // `remove`.
    this.deniedHere = request.authSecret;
    void this.approvals.deny(request);
  }

  /**
   * With requests A and B waiting, removing A makes B the head and brings up its dialog. A secret
   * that is no longer in the queue changes nothing, so a late event does no harm.
   */
  protected remove(secret: string): void {
    this.queue.update((queue) => queue.filter(({ authSecret }) => authSecret !== secret));
  }

  /**
   * The notification goes out in any case, but the dialog opens just where encryption is
   * initialized, since it has to encrypt the private key.
   */
  private showKeyRequest(request: PrivateKeyRequest): void {
    this.notices.emit(
      this.translate.instant('pushNotification.authorizationRequest.title'),
      this.translate.instant('pushNotification.authorizationRequest.message'),
      this.session.userInfo?.image ?? '',
      { type: 'authorization-request' },
    );
    if (this.encryption.initialized) this.privateKeyRequest.set(request);
  }
}
