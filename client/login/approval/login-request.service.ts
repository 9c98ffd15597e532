import { inject, Injectable, signal } from '@angular/core';
import { AccountService } from '@api/account/account.service';
import { AuthService } from '@api/auth/auth.service';
import { KeyPurpose } from '@base/crypto/enums';
import { exportKeyAsStrJWK, isUsualRsaKey, RSA_OAEP_publicKeyFromPrivateKey } from '@base/crypto/key-formats';
import type { SealedPrivateKey } from '@base/crypto/protected-keys';
import { generateRSA_KeyPair } from '@base/crypto/rsa';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type AuthRequestResponse, AuthRequestType } from '@core/models/people/device-auth';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { TolvarinService } from '@core/session/tolvarin.service';
import { readPrivateKeys, StoredKeysService } from '@crypto/stored-keys.service';
import type { AuthApproval, ReceivedKeys } from '@e2ee/own-devices/auth-records';
import { AuthSocketService } from '@e2ee/own-devices/auth-socket.service';
import { injectDialogs } from '@kit/modal/dialogs';
import { firstValueFrom, of, Subject, timeout } from 'rxjs';
import { newDeviceId } from '../form/new-device-id';
import { SessionStartService } from '../form/session-start.service';

const WAIT_TIME_FOR_PRIVATE_KEY = 6000;

type Failure = 'denied' | 'noSecondFactor' | 'requestExpired' | 'noConnection';

interface PendingRequest {
  deviceId: string;
  /** Known once the server has taken the request; empty when it is in a mail. */
  secret?: string;
  isApproved?: boolean;
}

/** `isHeard`: the server will send its verdict to this connection. */
export type FiledRequest = AuthRequestResponse & { isHeard: boolean };

/** This device's one request to be let in by a mail, another device or a QR code, from filing it to the session. */
@Injectable({ providedIn: 'root' })
export class LoginRequestService {
  private readonly session = inject(TolvarinService);
  private readonly auth = inject(AuthService);
  private readonly account = inject(AccountService);
  private readonly socket = inject(AuthSocketService);
  private readonly storedKeys = inject(StoredKeysService);
  private readonly sessionStart = inject(SessionStartService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();

  /** The approving device wraps the user's keys for this pair. */
  readonly tempKeyPair = signal<CryptoKeyPair | null>(null);
  /** The user compares the key that has come, so the pictures of the request are no longer needed. */
  readonly isKeyShown = signal(false);
  /** A request ended without a session: it was refused, the server dropped it, or the server was gone after the approval. */
  readonly failed$ = new Subject<Failure>();
  private pending?: PendingRequest;

  constructor() {
    this.socket.authRequestVerified$.subscribe((approval) => void this.handleApproval(approval));
    this.socket.authRequestDenied$.subscribe(({ authSecret, reason }) =>
      this.end(authSecret, reason === ServerErrorCode.NoSecondFactor ? 'noSecondFactor' : 'denied'),
    );
    this.socket.authRequestCanceled$.subscribe(({ authSecret }) => this.end(authSecret, 'requestExpired'));
    inject(SocketConnectionService).on(SocketEvent.Connect, () => void this.announceAgain());
  }

  /** Takes the place of an earlier request, with the same key pair. Null if it was itself withdrawn meanwhile. */
  async file(type: AuthRequestType, email: string | null): Promise<FiledRequest | ApiError | null> {
    const former = this.pending;
    if (former?.isApproved) return null;
    const request: PendingRequest = (this.pending = { deviceId: newDeviceId() });
    if (former) await firstValueFrom(this.auth.cancel(former.deviceId));
    const answer = await this.send(request, type, email).catch((error: unknown) => {
      console.error('[ERROR] An error occured while trying to send auth request with public key:', error);
      return new ApiError();
    });
    if (request !== this.pending) {
      // The withdrawal may have overtaken the request.
      if (answer !== null) this.auth.cancel(request.deviceId).subscribe();
      return null;
    }
    if (answer instanceof ApiError)
      console.error(`[ERROR] Auth request faild, reason : ${answer.shortMessage}, ${answer.message}`);
    return answer;
  }

  async cancel(): Promise<true | ApiError> {
    const { pending } = this;
    this.forget();
    return pending && !pending.isApproved ? firstValueFrom(this.auth.cancel(pending.deviceId)) : true;
  }

  private async send(
    request: PendingRequest,
    type: AuthRequestType,
    email: string | null,
  ): Promise<FiledRequest | ApiError | null> {
    const needsKey = type !== AuthRequestType.Email;
    const pair = needsKey ? (this.tempKeyPair() ?? (await generateRSA_KeyPair(KeyPurpose.Encryption))) : null;
    const publicKey = pair && (await exportKeyAsStrJWK(pair.publicKey));
    if (request !== this.pending) return null;
    if (pair) this.socket.addTempRSAKeyPair(pair);
    this.tempKeyPair.set(pair);

    const { deviceId } = request;
    const answer = await firstValueFrom(
      this.auth.request(deviceId, this.session.appName, type, email, publicKey),
    );
    if (answer instanceof ApiError) return answer;
    if (!answer.success || request !== this.pending) return Object.assign(answer, { isHeard: false });
    request.secret = answer.authSecret;
    const isHeard = !!(await this.socket.emitPreauth(deviceId));
    if (!isHeard) console.error('[ERROR] Preauth with device_id failed');
    return Object.assign(answer, { isHeard });
  }

  /** The server does not know a new connection, and may have dropped the request meanwhile. */
  private async announceAgain(): Promise<void> {
    const request = this.pending;
    if (request?.secret === undefined) return;
    const isKnown = await this.socket.emitPreauth(request.deviceId);
    if (isKnown === false && request === this.pending) this.end(request.secret, 'requestExpired');
  }

  private end(authSecret: string, failure: Failure): void {
    if (!this.awaitsVerdict(authSecret)) return;
    this.forget();
    this.failed$.next(failure);
  }

  private awaitsVerdict(authSecret: string): boolean {
    const { secret, isApproved } = this.pending ?? {};
    return !isApproved && (secret === '' || secret === authSecret);
  }

  private async handleApproval({ authSecret, clientKey, encCommunicationKey }: AuthApproval): Promise<void> {
    const request = this.pending;
    if (!request || !clientKey || !this.awaitsVerdict(authSecret)) return;
    request.isApproved = true;
    const keys$ = this.socket.userPrivateKeyReceived$.pipe(
      timeout({ first: WAIT_TIME_FOR_PRIVATE_KEY, with: () => of(null) }),
    );
    const [user, received] = await Promise.all([
      firstValueFrom(this.account.ownerOf(request.deviceId, clientKey)),
      encCommunicationKey ? firstValueFrom(keys$) : null,
    ]);
    if (request !== this.pending) return;
    try {
      if (user instanceof ApiError) throw new Error(`The session is not known: ${user.shortMessage}`);
      if (encCommunicationKey && !received) {
        console.warn(
          `[WARN] No private key received in ${WAIT_TIME_FOR_PRIVATE_KEY}ms, proceeding with login.`,
        );
        this.tell('login.loginForm.error.privateKeyTimeout');
      }
      const keys = received && (await this.confirmKeys(received));
      if (request !== this.pending) return;
      this.session.deviceId = request.deviceId;
      await this.sessionStart.enter(user, clientKey, keys ? () => this.takeKeys(keys) : undefined);
    } catch (error) {
      console.error('[ERROR] LoginRequestService the approved login could not be completed', error);
      this.failed$.next('noConnection');
    }
    if (request === this.pending) this.forget();
  }

  /**
   * Whoever knows this device's public key can send it keys, and the server does. Only the user can tell that they come
   * from the other device.
   */
  private async confirmKeys({ encKey, signKey }: ReceivedKeys): Promise<SealedPrivateKey | null> {
    try {
      const keys = await readPrivateKeys(encKey, signKey);
      const key = await RSA_OAEP_publicKeyFromPrivateKey(keys.key);
      const load = () => import('./key-comparison.component').then((m) => m.KeyComparisonComponent);
      this.isKeyShown.set(true);
      // Keys of another form, also the user's own, come here only in ways that need no comparison.
      if (isUsualRsaKey(key) && (await this.dialogs.open(load, { key, isReceived: true }))) return keys;
      this.tell('login.loginForm.error.keyNotConfirmed');
    } catch (error) {
      this.failImport(error);
    }
    return null;
  }

  private async takeKeys(keys: SealedPrivateKey): Promise<void> {
    try {
      const outcome = await this.storedKeys.take(keys);
      if (outcome !== 'done') throw new Error(outcome);
    } catch (error) {
      this.failImport(error);
    }
  }

  private failImport(error: unknown): void {
    console.error('[ERROR] An error occured while trying to import user private key', error);
    this.tell('login.loginForm.error.privateKeyImportFailed');
  }

  private forget(): void {
    const pair = this.tempKeyPair();
    if (pair) this.socket.removeTemRSAKeyPair(pair);
    this.tempKeyPair.set(null);
    this.isKeyShown.set(false);
    this.pending = undefined;
  }

  private tell(text: string): void {
    this.messages.showToastWithHtml(DialogMessageKind.info, text).subscribe();
  }
}
